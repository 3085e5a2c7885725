/*
 * Hashes a file, or its first bytes, and accepts the result only if the file's stamp is the same
 * before and after. digestFile() checks the request and gives it to a Digesting object, which
 * takes files up to SmallFile in one piece and larger ones block by block from a ReadAhead. There
 * the caller's thread is consumer 0 and feeds PartedHash, while Md5Beside, if wanted, is consumer
 * 1 on its own thread. The reader can reuse a block only after each consumer has released it.
 */
#include "base/files/filedigest.h"

#include <QDateTime>
#include <QElapsedTimer>
#include <QFile>
#include <QFileInfo>
#include <QThread>
#include <optional>
#include <system_error>

#include "base/async/threadretries.h"
#include "base/files/readahead.h"
#include "base/log.h"
#include "platform/filebytes.h"

namespace {
constexpr int StopPatienceMs = 200;
constexpr qint64 SmallFile = 1024 * 1024;  // up to this size, files are hashed without an extra thread

// File systems round a file's change time, mostly to some milliseconds, a few of them to two seconds. If the file
// changes again within that time, its stamp may stay the same. Returns for how many milliseconds this can still happen.
qint64 mayChangeUnseenForMs(const FileStamp& stamp) {
    constexpr qint64 Second = 1000 * 1000 * 1000;
    // A time in whole seconds may come from a coarse clock, so the longer tick is assumed. If such
    // a stamp is 500 ms old, the wait is 2000 + 1 - 500 = 1501 ms. With a fraction in the stamp,
    // 10 + 1 - 500 is negative and becomes 0.
    const qint64 tickMs = stamp.modifiedNs % Second == 0 ? 2000 : 10;
    const qint64 ageMs = QDateTime::currentMSecsSinceEpoch() - stamp.modifiedNs / (Second / 1000);
    // A stamp in the future has a negative age. It isn't waited for, because that could take very
    // long.
    return ageMs >= 0 ? qMax<qint64>(0, tickMs + 1 - ageMs) : 0;
}

// Adds the run time of step to sum and passes on its result. The destructor does the adding, so it
// also happens if step returns nothing or throws.
template <class Step>
auto timed(qint64& sum, Step&& step) {
    struct Timer {
        explicit Timer(qint64& sum) : sum(sum) { timer.start(); }
        ~Timer() { sum += timer.nsecsElapsed(); }
        qint64& sum;
        QElapsedTimer timer;
    } timer(sum);
    return step();
}

// Computes FileDigest::text, and notes the hash's inner state at the start of each part.
class PartedHash {
public:
    PartedHash(QCryptographicHash::Algorithm algorithm, qint64 partSize) : hash(algorithm), m_partSize(partSize) {}

    // Cuts the data at the borders of parts, so that words() is called exactly there. With parts
    // of 6400 bytes, a first call with 10000 bytes notes the state at 0, adds 6400 bytes, notes
    // the state at 6400 and adds 3600. A border at the very end of the data isn't noted, as no
    // byte follows it.
    void add(const char* data, qint64 size) {
        while (size > 0) {
            qint64 step = size;
            if (m_partSize > 0) {
                const qint64 inPart = position % m_partSize;
                if (inPart == 0) partStarts.push_back(hash.words());
                step = qMin(size, m_partSize - inPart);
            }
            hash.add(data, step);
            position += step;
            data += step;
            size -= step;
        }
    }

    ChainedHash hash;
    std::vector<ChainedHash::Words> partStarts;
    qint64 position = 0;

private:
    const qint64 m_partSize;
};

// Computes FileDigest::md5 on a thread of its own, from the same blocks as FileDigest::text. The destructor stops the
// reading, so that this thread ends.
class Md5Beside {
public:
    Md5Beside(ReadAhead& source, int consumer)
        : m_source(source), m_thread(startThread([this, consumer] { run(consumer); })) {}
    // stop() has to come first: if the other consumer has given up, no room gets free in the ring,
    // and this thread would wait for blocks for ever. After finish(), the thread is already
    // joined.
    ~Md5Beside() {
        m_source.stop();
        if (m_thread.joinable()) m_thread.join();
    }
    // No lock guards m_hash, m_isWhole and time, so they may be read only after the join. The
    // result is empty if the reading failed or was stopped.
    QString finish() {
        m_thread.join();
        return m_isWhole ? m_hash.finish() : QString();
    }
    qint64 time = 0;  // how long the hashing took, in nanoseconds; read it after finish()

private:
    void run(int consumer) {
        for (;;) {
            ReadAhead::Block block;
            const ReadAhead::Next next = m_source.next(consumer, block, StopPatienceMs);
            if (next == ReadAhead::Next::Block) {
                timed(time, [&] { m_hash.add(block.data, block.size); });
                // From here on the reader may overwrite the block, so the hashing must be
                // complete.
                m_source.done(consumer);
            } else if (next != ReadAhead::Next::NotYet) {
                m_isWhole = next == ReadAhead::Next::End;
                return;
            }
        }
    }

    ReadAhead& m_source;
    ChainedHash m_hash{QCryptographicHash::Md5};
    bool m_isWhole = false;
    // Must stay the last member: the thread starts during construction and uses the members above,
    // which have to be initialised by then.
    std::thread m_thread;
};

// Carries out one request, to which it keeps only a reference. Call run() once: it finishes the
// hash and moves the results out.
class Digesting {
public:
    explicit Digesting(const FileDigestRequest& request)
        : m_request(request), m_main(request.algorithm, request.partSize), m_file(request.path) {}

    FileDigest run() {
        // Taken before the wait, so that a change during the wait also shows in the comparison
        // after the hashing.
        const FileStamp before = fileStamp(m_request.path);
        m_size = m_request.size == FileDigestRequest::WholeFile ? before.size : m_request.size;
        if (m_size < 0 || m_size > before.size) return {};
        if (!m_request.isOwnFile) awaitClock(before);

        m_result.outcome = m_size <= SmallFile ? hashSmall() : hashLarge();
        const bool isMade = m_result.outcome == FileDigest::Made;
        if (isMade && fileStamp(m_request.path) != before) m_result.outcome = FileDigest::Failed;
        if (m_result.outcome != FileDigest::Made) {
            // Only the outcome and the times are passed on, so that no digest of incomplete or
            // changed data reaches the caller.
            FileDigest nothing;
            nothing.outcome = m_result.outcome;
            nothing.times = m_result.times;
            return nothing;
        }
        m_result.text = m_main.hash.finish();
        m_result.partStarts = std::move(m_main.partStarts);
        m_result.source = before;
        return std::move(m_result);
    }

private:
    bool isStopped() const { return m_request.stop && m_request.stop(); }

    void awaitClock(const FileStamp& stamp) const {
        // The rest is computed anew before each sleep, so 1501 ms take about eight rounds. stop()
        // only ends the wait here; hashSmall() and hashBlocks() ask it again.
        for (qint64 ms; (ms = mayChangeUnseenForMs(stamp)) > 0 && !isStopped();)
            QThread::msleep(ulong(qMin<qint64>(ms, StopPatienceMs)));
    }

    void take(const char* data, qint64 bytes) {
        timed(m_result.times.hash, [&] { m_main.add(data, bytes); });
        if (m_request.progress) timed(m_result.times.report, [&] { m_request.progress(m_main.position); });
    }

    FileDigest::Outcome hashSmall() {
        if (isStopped()) return FileDigest::Stopped;
        QByteArray bytes(int(m_size), Qt::Uninitialized);
        // If this fails for a file that stays here, hashLarge() tries again, as it then opens the
        // file without comparing stamps. Nothing has been hashed yet, so m_main is still at the
        // start.
        if (!timed(m_result.times.read, [&] { return readFile(m_request.path, bytes.data(), m_size); }))
            return m_request.staysHere ? hashLarge() : FileDigest::Failed;
        if (m_size > 0) take(bytes.constData(), m_size);
        if (m_request.withMd5) {
            ChainedHash md5(QCryptographicHash::Md5);
            md5.add(bytes.constData(), m_size);
            m_result.md5 = md5.finish();
        }
        return FileDigest::Made;
    }

    FileDigest::Outcome hashLarge() {
        // isFile() is asked first, because opening a pipe or a device could block for ever.
        const bool isOpen = timed(m_result.times.open, [&] {
            return QFileInfo(m_request.path).isFile() && m_file.open(QIODevice::ReadOnly | QIODevice::Unbuffered) &&
                   (m_request.staysHere || fileStamp(m_file.handle()) == stampByOwnLinks(m_request.path));
        });
        if (!isOpen) return FileDigest::Failed;
        std::optional<ReadAhead> source;
        // Declared after source, and so destroyed before it: the MD5 thread uses source until it
        // ends.
        std::optional<Md5Beside> md5;
        timed(m_result.times.prepare, [&] {
            source.emplace(m_file, m_size, m_request.withMd5 ? 2 : 1);
            if (m_request.withMd5) md5.emplace(*source, 1);
        });
        FileDigest::Outcome outcome = hashBlocks(*source);
        // The MD5 thread may still be some blocks behind here; finish() waits for it.
        if (outcome == FileDigest::Made && md5) {
            m_result.md5 = md5->finish();
            m_result.times.md5 = md5->time;
            if (m_result.md5.isEmpty()) outcome = FileDigest::Failed;
        }
        m_result.times.read = source->readingNs();
        return outcome;
    }

    FileDigest::Outcome hashBlocks(ReadAhead& source) {
        for (;;) {
            if (isStopped()) return FileDigest::Stopped;
            ReadAhead::Block block;
            switch (timed(m_result.times.wait, [&] { return source.next(0, block, StopPatienceMs); })) {
                case ReadAhead::Next::Block:
                    take(block.data, block.size);
                    source.done(0);
                    break;
                case ReadAhead::Next::NotYet: break;
                case ReadAhead::Next::End: return FileDigest::Made;
                case ReadAhead::Next::Failed: return FileDigest::Failed;
            }
        }
    }

    const FileDigestRequest& m_request;
    PartedHash m_main;
    QFile m_file;
    qint64 m_size = 0;
    FileDigest m_result;
};
}  // namespace

FileDigest digestFile(const FileDigestRequest& request) {
    // A partSize of 0 passes. 100 is refused, because PartedHash would then note a state in the
    // middle of a hash block.
    if (!ChainedHash::supports(request.algorithm) || request.partSize % ChainedHash::BlockSize != 0) return {};
    try {
        return Digesting(request).run();
    } catch (const std::bad_alloc&) {
        CLOUD_LOG(level::critical) << " no memory to hash " << request.path;
    } catch (const std::system_error& failure) {
        CLOUD_LOG(level::critical) << " no thread to hash " << request.path << ": " << failure.what();
    }
    return {};
}
