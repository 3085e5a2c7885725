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
    const qint64 tickMs = stamp.modifiedNs % Second == 0 ? 2000 : 10;
    const qint64 ageMs = QDateTime::currentMSecsSinceEpoch() - stamp.modifiedNs / (Second / 1000);
    return ageMs >= 0 ? qMax<qint64>(0, tickMs + 1 - ageMs) : 0;
}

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
    PartedHash(QCryptographicHash::Algorithm algorithm, qint64 partSize) : hash(algorithm), partSize(partSize) {}

    void add(const char* data, qint64 size) {
        while (size > 0) {
            qint64 step = size;
            if (partSize > 0) {
                const qint64 inPart = position % partSize;
                if (inPart == 0) partStarts.push_back(hash.words());
                step = qMin(size, partSize - inPart);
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
    const qint64 partSize;
};

// Computes FileDigest::md5 on a thread of its own, from the same blocks as FileDigest::text. The destructor stops the
// reading, so that this thread ends.
class Md5Beside {
public:
    Md5Beside(ReadAhead& source, int consumer)
        : source(source), thread(startThread([this, consumer] { run(consumer); })) {}
    ~Md5Beside() {
        source.stop();
        if (thread.joinable()) thread.join();
    }
    QString finish() {
        thread.join();
        return isWhole ? hash.finish() : QString();
    }
    qint64 time = 0;  // how long the hashing took, in nanoseconds; read it after finish()

private:
    void run(int consumer) {
        for (;;) {
            ReadAhead::Block block;
            const ReadAhead::Next next = source.next(consumer, block, StopPatienceMs);
            if (next == ReadAhead::Next::Block) {
                timed(time, [&] { hash.add(block.data, block.size); });
                source.done(consumer);
            } else if (next != ReadAhead::Next::NotYet) {
                isWhole = next == ReadAhead::Next::End;
                return;
            }
        }
    }

    ReadAhead& source;
    ChainedHash hash{QCryptographicHash::Md5};
    bool isWhole = false;
    std::thread thread;
};

class Digesting {
public:
    explicit Digesting(const FileDigestRequest& request)
        : request(request), main(request.algorithm, request.partSize), file(request.path) {}

    FileDigest run() {
        const FileStamp before = fileStamp(request.path);
        size = request.size == FileDigestRequest::WholeFile ? before.size : request.size;
        if (size < 0 || size > before.size) return {};
        if (!request.isOwnFile) awaitClock(before);

        result.outcome = size <= SmallFile ? hashSmall() : hashLarge();
        const bool isMade = result.outcome == FileDigest::Made;
        if (isMade && fileStamp(request.path) != before) result.outcome = FileDigest::Failed;
        if (result.outcome != FileDigest::Made) {
            FileDigest nothing;
            nothing.outcome = result.outcome;
            nothing.times = result.times;
            return nothing;
        }
        result.text = main.hash.finish();
        result.partStarts = std::move(main.partStarts);
        result.source = before;
        return std::move(result);
    }

private:
    bool isStopped() const { return request.stop && request.stop(); }

    void awaitClock(const FileStamp& stamp) const {
        for (qint64 ms; (ms = mayChangeUnseenForMs(stamp)) > 0 && !isStopped();)
            QThread::msleep(ulong(qMin<qint64>(ms, StopPatienceMs)));
    }

    void take(const char* data, qint64 bytes) {
        timed(result.times.hash, [&] { main.add(data, bytes); });
        if (request.progress) timed(result.times.report, [&] { request.progress(main.position); });
    }

    FileDigest::Outcome hashSmall() {
        if (isStopped()) return FileDigest::Stopped;
        QByteArray bytes(int(size), Qt::Uninitialized);
        if (!timed(result.times.read, [&] { return readFile(request.path, bytes.data(), size); }))
            return request.staysHere ? hashLarge() : FileDigest::Failed;
        if (size > 0) take(bytes.constData(), size);
        if (request.withMd5) {
            ChainedHash md5(QCryptographicHash::Md5);
            md5.add(bytes.constData(), size);
            result.md5 = md5.finish();
        }
        return FileDigest::Made;
    }

    FileDigest::Outcome hashLarge() {
        // isFile() is asked first, because opening a pipe or a device could block for ever.
        const bool isOpen = timed(result.times.open, [&] {
            return QFileInfo(request.path).isFile() && file.open(QIODevice::ReadOnly | QIODevice::Unbuffered) &&
                   (request.staysHere || fileStamp(file.handle()) == stampByOwnLinks(request.path));
        });
        if (!isOpen) return FileDigest::Failed;
        std::optional<ReadAhead> source;
        std::optional<Md5Beside> md5;
        timed(result.times.prepare, [&] {
            source.emplace(file, size, request.withMd5 ? 2 : 1);
            if (request.withMd5) md5.emplace(*source, 1);
        });
        FileDigest::Outcome outcome = hashBlocks(*source);
        if (outcome == FileDigest::Made && md5) {
            result.md5 = md5->finish();
            result.times.md5 = md5->time;
            if (result.md5.isEmpty()) outcome = FileDigest::Failed;
        }
        result.times.read = source->readingNs();
        return outcome;
    }

    FileDigest::Outcome hashBlocks(ReadAhead& source) {
        for (;;) {
            if (isStopped()) return FileDigest::Stopped;
            ReadAhead::Block block;
            switch (timed(result.times.wait, [&] { return source.next(0, block, StopPatienceMs); })) {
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

    const FileDigestRequest& request;
    PartedHash main;
    QFile file;
    qint64 size = 0;
    FileDigest result;
};
}  // namespace

FileDigest digestFile(const FileDigestRequest& request) {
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
