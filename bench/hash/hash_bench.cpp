// Hashes one file with this library and with `openssl dgst`, in turns, and prints how the times compare.
// Usage: bench_hash [MiB] [FILE]; without FILE it makes a temporary file, which is then still in memory (page cache).
#include <QElapsedTimer>
#include <QFileInfo>
#include <QProcess>
#include <QTemporaryFile>
#include <algorithm>
#include <cstdio>
#include <cstdlib>

#include "base/files/filedigest.h"

namespace {
constexpr int Rounds = 5;
constexpr int MiB = 1024 * 1024;

struct Result {
    double ms;
    QString text;
};

template <class Work>
Result timed(Work&& work) {
    // The clock is read after work() has returned. 1500000 ns become 1.5 ms.
    QElapsedTimer timer;
    timer.start();
    const QString text = work();
    return {static_cast<double>(timer.nsecsElapsed()) * 1e-6, text};
}

// With -r, openssl prints the digest first and the file's name after a space. compare() needs the
// same case on both sides, hence the capitals. The time to start the process counts, too.
QString openssl(const char* algorithm, const QString& path) {
    QProcess process;
    process.start("openssl", {"dgst", "-r", algorithm, path});
    process.waitForFinished(-1);
    return QString::fromLatin1(process.readAllStandardOutput()).section(' ', 0, 0).toUpper();
}

void compare(const char* name, const char* option, FileDigestRequest request) {
    double theirs = 1e12, ours = 1e12;
    for (int round = 0; round < Rounds; ++round) {
        const Result other = timed([&] {
            // For two digests openssl runs twice and reads the file each time, while digestFile()
            // gets a single request for both.
            return openssl(option, request.path) + (request.withMd5 ? openssl("-md5", request.path) : QString());
        });
        const Result own = timed([&] {
            const FileDigest digest = digestFile(request);
            return digest.text + digest.md5;
        });
        // If openssl fails, its text is empty. Two empty texts would be equal, so they are refused
        // as well.
        if (own.text != other.text || own.text.isEmpty()) {
            std::fprintf(stderr, "%s: the digests differ\n", name);
            std::exit(1);
        }
        // The fastest round counts, because other work on the computer only makes a round slower.
        // 2000 ms against 1000 ms are printed as 2.00 times as fast.
        theirs = std::min(theirs, other.ms);
        ours = std::min(ours, own.ms);
    }
    std::printf("%-16s openssl %7.0f ms   here %7.0f ms   %.2f times as fast\n", name, theirs, ours, theirs / ours);
}

void fill(QTemporaryFile& file, int mib) {
    QByteArray block(MiB, Qt::Uninitialized);
    quint32 next = 1;
    // The product wraps around at 32 bits, and the top byte is taken because the low bits repeat
    // sooner. The first step gives 1015568748, whose top byte is 60.
    for (char& byte : block) byte = static_cast<char>((next = next * 1664525 + 1013904223) >> 24);
    for (int i = 0; i < mib; ++i) file.write(block);
    // openssl opens the file by its path, so no bytes may remain in this object's buffer.
    file.flush();
}
}  // namespace

int main(int argc, char** argv) {
    QTemporaryFile temporary;
    FileDigestRequest request;
    if (argc > 2) {
        request.path = QString::fromLocal8Bit(argv[2]);
    } else {
        if (!temporary.open()) return 1;
        // atoi() returns 0 for text that isn't a number, which becomes 1 MiB here.
        fill(temporary, argc > 1 ? std::max(1, std::atoi(argv[1])) : 1024);
        request.path = temporary.fileName();
    }
    std::printf("%lld MiB, the best of %d rounds each\n", QFileInfo(request.path).size() / MiB, Rounds);
    request.partSize = 5 * MiB;  // as for an upload, which also needs the hash's state at the start of each part
    request.algorithm = QCryptographicHash::Sha256;
    compare("SHA-256", "-sha256", request);
    request.algorithm = QCryptographicHash::Sha1;
    compare("SHA-1", "-sha1", request);
    request.withMd5 = true;
    request.algorithm = QCryptographicHash::Sha256;
    compare("SHA-256 and MD5", "-sha256", request);
    // The request is used again, so what the earlier comparisons set must be undone. With MD5 as
    // the main algorithm, a second MD5 would make the texts differ.
    request.withMd5 = false;
    request.partSize = 0;
    request.algorithm = QCryptographicHash::Md5;
    compare("MD5", "-md5", request);
}
