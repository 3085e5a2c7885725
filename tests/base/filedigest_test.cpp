// The test continues a hash from its inner state. Only the older functions of libcrypto can do that.
#define OPENSSL_SUPPRESS_DEPRECATED

#include "base/files/filedigest.h"

#include <gtest/gtest.h>
#include <openssl/sha.h>
#include <sys/stat.h>

#include <QDateTime>
#include <QFile>
#include <QTemporaryDir>

#include "base/files/filehash.h"
#include "tests/base/testkit.h"
#include "tests/platform/wholefiles.h"

namespace {
constexpr int MiB = 1024 * 1024;

QString expected(const QByteArray& bytes, QCryptographicHash::Algorithm algorithm) {
    return QString::fromLatin1(QCryptographicHash::hash(bytes, algorithm).toHex().toUpper());
}

class FileDigestTest : public testing::Test {
protected:
    // Replaces the whole file at request.path, so one test can go through several contents without
    // a new request.
    void write(const QByteArray& bytes) { writeFile(request.path, bytes); }
    QTemporaryDir dir;
    FileDigestRequest request{dir.filePath("file")};
};

// Continues a hash from its inner state after `before` bytes, as a service does when it gets the rest of a file.
QString continued(const ChainedHash::Words& words, qint64 before, const QByteArray& rest) {
    SHA256_CTX context;
    // SHA256_Init() also sets the digest length and empties the block buffer. Only after that may
    // the chaining words be replaced.
    SHA256_Init(&context);
    std::copy(words.begin(), words.end(), context.h);
    // The context counts bits in two 32-bit halves: before * 8 fills the low one, and before >> 29
    // is what overflows into the high one. After 2097216 bytes that is 16777728 and 0. The block
    // buffer stays empty, so `before` must be a multiple of 64, the block size of SHA-256.
    context.Nl = static_cast<SHA_LONG>(before << 3);
    context.Nh = static_cast<SHA_LONG>(before >> 29);
    SHA256_Update(&context, rest.constData(), static_cast<size_t>(rest.size()));
    QByteArray digest(SHA256_DIGEST_LENGTH, '\0');
    SHA256_Final(reinterpret_cast<unsigned char*>(digest.data()), &context);
    return QString::fromLatin1(digest.toHex().toUpper());
}
}  // namespace

TEST_F(FileDigestTest, EverySizeGivesEveryDigestInOnePass) {
    // The sizes include an empty file, exactly one MiB and one byte more, so that an error at the
    // border between two reads would show.
    for (const int size : {0, 1, MiB, MiB + 1, 9 * MiB, 21 * MiB + 77}) {
        const QByteArray bytes = noise(size);
        write(bytes);
        for (const auto algorithm : {QCryptographicHash::Sha1, QCryptographicHash::Sha256, QCryptographicHash::Md5}) {
            QString md5;
            EXPECT_EQ(FileHash(request.path, algorithm, 0, &md5), expected(bytes, algorithm)) << size;
            EXPECT_EQ(md5, expected(bytes, QCryptographicHash::Md5)) << size;
        }
    }
}

TEST_F(FileDigestTest, AHashCanBeContinuedFromEachPart) {
    const QByteArray bytes = noise(7 * MiB + 100);
    write(bytes);
    request.partSize = 2 * MiB + 64;
    const FileDigest digest = digestFile(request);
    // The file has 7340132 bytes and a part 2097216. Three full parts take 6291648, and the
    // remaining 1048484 bytes make the fourth.
    ASSERT_EQ(digest.partStarts.size(), 4u);
    for (size_t part = 0; part < digest.partStarts.size(); ++part) {
        const qint64 begin = static_cast<qint64>(part) * request.partSize;
        // Part 0 starts from the state before any byte, so it must hash the whole file. Each later
        // part hashes only the rest, yet must reach the same digest.
        EXPECT_EQ(continued(digest.partStarts[part], begin, bytes.mid(static_cast<int>(begin))), digest.text);
    }
    // 100 is no multiple of the 64-byte block, so a part would start inside a block, where the
    // chaining words alone don't describe the state.
    request.partSize = 100;
    EXPECT_EQ(digestFile(request).outcome, FileDigest::Failed);
}

TEST_F(FileDigestTest, AFileThatFailsOrChangesGivesNoDigest) {
    request.withMd5 = true;
    // A failure must also leave both texts empty, so that a caller who overlooks the outcome gets
    // no digest of half a file.
    const auto fails = [&] {
        const FileDigest digest = digestFile(request);
        return digest.outcome == FileDigest::Failed && digest.text.isEmpty() && digest.md5.isEmpty();
    };
    EXPECT_TRUE(fails()) << "absent";

    const QByteArray bytes = noise(20 * MiB);
    write(bytes);
    request.size = bytes.size() + 1;
    EXPECT_TRUE(fails()) << "shorter than announced";
    // A size below the real one is no error: only the first 3 MiB are hashed. One byte more than
    // the file has, as above, is a failure.
    request.size = 3 * MiB;
    EXPECT_EQ(digestFile(request).text, expected(bytes.left(3 * MiB), QCryptographicHash::Sha256));
    request.size = FileDigestRequest::WholeFile;

    // The callback runs inside digestFile(), so it can cut the file between two reads. It relies
    // on a report at exactly 1 MiB.
    request.progress = [&](qint64 done) {
        if (done == MiB) QFile::resize(request.path, 2 * MiB);
    };
    EXPECT_TRUE(fails()) << "cut while it was read";
    write(bytes);
    // Waits for the last report, when all bytes are read. The digest itself can't show the change
    // any more, only the file's time can. flush() comes before setFileTime(), because a later
    // write would set the time anew.
    request.progress = [&](qint64 done) {
        if (done != bytes.size()) return;
        QFile file(request.path);  // changes a byte that was read already; the size stays
        ASSERT_TRUE(file.open(QIODevice::ReadWrite));
        file.write("x");
        file.flush();
        file.setFileTime(QDateTime::currentDateTime().addSecs(5), QFileDevice::FileModificationTime);
    };
    EXPECT_TRUE(fails()) << "changed while it was read";

    request.progress = {};
    request.path = dir.filePath("pipe");
    // A normal open of a pipe for reading blocks until somebody writes, so digestFile() would hang
    // here if it opened the path like a regular file.
    ASSERT_EQ(::mkfifo(request.path.toLocal8Bit().constData(), 0600), 0);
    EXPECT_TRUE(fails()) << "a pipe";
    request.path = dir.path();
    EXPECT_TRUE(fails()) << "a folder";
}

TEST_F(FileDigestTest, AChangeShowsWhereTheClockTicksSlowly) {
    const auto change = [&](const QByteArray& bytes) {
        write(bytes);
        QFile file(request.path);
        ASSERT_TRUE(file.open(QIODevice::ReadWrite));
        // Rounds down to 10 ms, for example 1234567 to 1234560, to imitate a coarse clock. "old"
        // and "new" have the same length, so the size doesn't give the change away either.
        const qint64 tick = QDateTime::currentMSecsSinceEpoch() / 10 * 10;
        file.setFileTime(QDateTime::fromMSecsSinceEpoch(tick), QFileDevice::FileModificationTime);
    };
    change("old");
    request.progress = [&](qint64) { change("new"); };
    EXPECT_EQ(digestFile(request).outcome, FileDigest::Failed);

    // Two quick changes can leave a file with the same modification time. So digestFile() waits if the file has just
    // changed. With isOwnFile it doesn't, because only the caller writes to the file.
    QFile file(request.path);
    ASSERT_TRUE(file.open(QIODevice::ReadWrite));
    // The former callback would rewrite the file during the next digest.
    request.progress = {};
    request.isOwnFile = true;
    const auto isMadeAtOnce = [&] {
        const qint64 second = QDateTime::currentSecsSinceEpoch();
        file.setFileTime(QDateTime::fromSecsSinceEpoch(second), QFileDevice::FileModificationTime);
        EXPECT_EQ(digestFile(request).outcome, FileDigest::Made);
        // The limit is two seconds after the start of the second that was set. If the time is set
        // at 12.9 s, the file gets 12 s and the digest must be made before 14 s.
        return QDateTime::currentMSecsSinceEpoch() < second * 1000 + 2000;
    };
    EXPECT_TRUE(eventually(isMadeAtOnce)) << "a busy machine may need several tries";
}

TEST_F(FileDigestTest, StopsAtOnceAndLetsExceptionsThrough) {
    write(noise(30 * MiB));
    request.withMd5 = true;
    qint64 seen = 0;
    request.progress = [&](qint64 done) {
        seen = done;
        QFile::resize(request.path, 30 * MiB + done);  // changes the file: the result must still be Stopped
    };
    request.stop = [&] { return seen >= 3 * MiB; };
    const FileDigest digest = digestFile(request);
    EXPECT_EQ(digest.outcome, FileDigest::Stopped);
    EXPECT_TRUE(digest.text.isEmpty() && digest.md5.isEmpty());
    // The stop takes effect right after the report of 3 MiB: no further report arrives, though 27
    // MiB are left.
    EXPECT_EQ(seen, 3 * MiB);

    request.stop = {};
    request.progress = [](qint64) { throw std::runtime_error("no"); };
    EXPECT_THROW(digestFile(request), std::runtime_error);
}

TEST_F(FileDigestTest, Md5ReportsEveryFourMiB) {
    QList<int> percents;
    const auto report = [&](int percent) { percents << percent; };
    write(noise(10 * MiB));
    EXPECT_FALSE(FileMd5(request.path, report).isEmpty());
    write(noise(4 * MiB));
    FileMd5(request.path, report);
    FileMd5(dir.filePath("absent"), report);
    // 10 MiB are reported after 4, 8 and 10 MiB, which gives 40, 80 and 100. A file of exactly 4
    // MiB reports 100 once, not twice, and an absent file reports nothing.
    EXPECT_EQ(percents, (QList<int>{40, 80, 100, 100}));
}
