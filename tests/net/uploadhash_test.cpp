/*
 * Tests the work before an upload: choosing a slice size, reading the file once for its hashes and
 * parts, telling why it can't be read, and limiting how many large files are hashed together. The
 * planning test calls makeUploadSlice repeatedly with one response and one list, so each step
 * starts from what the step before left there. The permit test keeps one guard alive while others
 * ask, then releases it for a waiting thread. Settings are process-wide, so a changed value also
 * reaches the tests that run later.
 */
#include "net/pds/uploadhash.h"

#include <gtest/gtest.h>

#include <QFile>
#include <QTemporaryDir>
#include <atomic>
#include <cerrno>
#include <thread>

#include "base/settings.h"
#include "net/pds/cloudnetpdsbase.h"
#include "net/pds/pdsrequests.h"
#include "net/resultcodes.h"
#include "net/uploadhashpermits.h"

namespace {
constexpr qint64 MiB = 1024 * 1024;
constexpr qint64 QuickFile = 600 * MiB;

void set(const char* key, const QVariant& value) { SettingsSingleton::instance()->setValue(key, value); }

// Resizing gives a file of zero bytes without writing them, so even files over 600 MiB are quick
// to make. QFile closes the file when it's destroyed on return.
QString sparseFile(const QTemporaryDir& dir, const QString& name, qint64 size) {
    QFile file(dir.filePath(name));
    EXPECT_TRUE(file.open(QIODevice::WriteOnly) && file.resize(size));
    return file.fileName();
}
}  // namespace

TEST(UploadSlices, SizeKeepsToItsBoundsAndToWholeBlocks) {
    // An empty setting stands for 5 MiB. Settings outside 5 to 100 MiB are moved to the nearer
    // bound, and others are rounded down to whole 64-byte blocks: 6000001 becomes 93750 * 64 =
    // 6000000. A file of 20000 MiB makes 4000 slices of 5 MiB. With one byte more, each slice
    // grows by a block instead of a 4001st being added.
    const struct {
        QVariant setting;
        qint64 fileSize, slice;
    } cases[] = {
        {{}, 12 * MiB, 5 * MiB},
        {1048576, 12 * MiB, 5 * MiB},
        {209715200, 12 * MiB, 100 * MiB},
        {"big", 12 * MiB, 5 * MiB},
        {6000001, 12 * MiB, 6000000},
        {{}, 20000 * MiB, 5 * MiB},
        {{}, 20000 * MiB + 1, 5 * MiB + 64},
    };
    for (const auto& test : cases) {
        set("UPLOADSLICESIZE", test.setting.isValid() ? test.setting : 5 * MiB);
        EXPECT_EQ(pds::uploadSliceSize(test.fileSize), test.slice) << test.setting.toString().toStdString();
    }
    set("UPLOADSLICESIZE", 5 * MiB);
}

TEST(UploadSlices, OnePassGivesThePartsAndWhatEachContinues) {
    QTemporaryDir dir;
    const QString path = sparseFile(dir, "file", 12 * MiB);
    QVector<SliceUploadInfo> slices;
    CloudNetUploadPDSResponse upload;
    // A reference, so it shows whatever hash the latest call of plan left in the response.
    const QString& hash = upload.m_strContentHash;
    const auto plan = [&](const QString& file, qint64 size, QCryptographicHash::Algorithm algorithm,
                          const std::function<bool()>& stop = {}, const std::function<void(int)>& progress = {},
                          QString* md5 = nullptr) {
        return CloudNetPDSBase::makeUploadSlice(file, size, upload, algorithm, stop, progress, md5);
    };
    EXPECT_EQ(plan(path, 12 * MiB, QCryptographicHash::Sha256), net::Failed) << "there is no list for them";
    upload.sliceQueue = &slices;

    QVector<int> percents;
    QString md5;
    const auto report = [&](int percent) { percents << percent; };
    ASSERT_EQ(plan(path, 12 * MiB, QCryptographicHash::Sha256, {}, report, &md5), 0);
    const QByteArray bytes(12 * MiB, '\0');
    EXPECT_EQ(hash, QCryptographicHash::hash(bytes, QCryptographicHash::Sha256).toHex().toUpper());
    EXPECT_EQ(md5, QCryptographicHash::hash(bytes, QCryptographicHash::Md5).toHex().toUpper());
    // 12 MiB are cut into 5 + 5 + 2 MiB. partIndex counts from 1, and rangeEnd is the last byte
    // itself, hence the - 1.
    ASSERT_EQ(slices.size(), 3);
    EXPECT_EQ(slices[2].partIndex, 3);
    EXPECT_EQ(slices[2].partUint, 5 * MiB);
    EXPECT_EQ(slices[2].partSize, 2 * MiB);
    EXPECT_EQ(slices[2].rangeBegin, 10 * MiB);
    EXPECT_EQ(slices[2].rangeEnd, 12 * MiB - 1);
    // The first part continues nothing, so its state is all zero. The later ones continue after 5
    // and 10 MiB, so their states differ.
    EXPECT_EQ(slices[0].hashCtx, decltype(slices[0].hashCtx){});
    EXPECT_NE(slices[1].hashCtx, slices[2].hashCtx);
    EXPECT_TRUE(std::is_sorted(percents.begin(), percents.end()));
    EXPECT_EQ(percents.first(), 0);
    EXPECT_EQ(percents.last(), 100);

    ASSERT_EQ(plan(path, 12 * MiB, QCryptographicHash::Sha1), 0);
    EXPECT_EQ(hash.size(), 40);
    // The state of SHA-1 has five words, so the sixth stays zero.
    EXPECT_NE(slices[1].hashCtx[4], 0u);
    EXPECT_EQ(slices[1].hashCtx[5], 0u);
    EXPECT_EQ(plan(sparseFile(dir, "empty", 0), 0, QCryptographicHash::Sha1), 0);
    EXPECT_EQ(hash, "DA39A3EE5E6B4B0D3255BFEF95601890AFD80709");
    EXPECT_TRUE(slices.isEmpty());

    // A copy, as `hash` itself would follow the response. Neither the failed runs nor the stopped
    // one may replace this value.
    const QString before = hash;
    // The file has 12 MiB, so neither size fits it. The list gets an entry first, to show that a
    // failure clears it.
    for (const qint64 size : {13 * MiB, qint64(-1)}) {
        slices.resize(1);
        EXPECT_EQ(plan(path, size, QCryptographicHash::Sha256), net::Failed) << size;
        EXPECT_TRUE(slices.isEmpty());
    }
    const auto stop = [&] { return percents.last() >= 50; };
    // stop() reads the last percentage, so the list can't be empty. The 100 left by the first run
    // would stop this one at once.
    percents = {0};
    EXPECT_EQ(plan(path, 12 * MiB, QCryptographicHash::Sha256, stop, report), net::StopRequested);
    EXPECT_LT(percents.last(), 100);
    EXPECT_EQ(hash, before);
}

TEST(UnreadableFiles, SayWhy) {
    QTemporaryDir dir;
    const QString file = sparseFile(dir, "file", 1);
    // A path below an absent folder or below a plain file counts as missing. A folder does exist,
    // so it only gets the general code.
    const struct {
        QString path;
        qint64 reason;
    } cases[] = {{file, net::Failed},  // can be read, so no reason is found
                 {dir.filePath("absent"), result::FileMissing},
                 {dir.filePath("absent/file"), result::FileMissing},
                 {file + "/file", result::FileMissing},
                 {dir.path(), net::Failed}};
    for (const auto& test : cases) {
        errno = EACCES;  // the error of an earlier call, which must not count
        EXPECT_EQ(pds::checkLocalFileReadable(test.path), test.reason) << test.path.toStdString();
    }
}

TEST(UploadHashPermits, OneLargeFileAVolumeAndTwoAtOnce) {
    // The test relies on these two places being different volumes.
    QTemporaryDir disk("/tmp/permitsXXXXXX"), memory("/dev/shm/permitsXXXXXX");
    const QString first = sparseFile(disk, "first", QuickFile + 1), second = sparseFile(disk, "second", QuickFile + 1);
    const QString quick = sparseFile(disk, "quick", QuickFile), elsewhere = sparseFile(memory, "other", QuickFile + 1);
    const auto now = [] { return true; };
    int asked = 0;
    // Says no once and yes from then on, so a request gets a chance before it's stopped. `asked`
    // must be 0 again before each new use.
    const auto soon = [&] { return ++asked > 1; };

    UploadHashPermitGuard holder(first, {});
    ASSERT_EQ(holder.result(), 0);
    EXPECT_EQ(UploadHashPermitGuard(second, soon).result(), net::StopRequested) << "waits for the volume";
    EXPECT_EQ(UploadHashPermitGuard(quick, {}).result(), 0) << "passes";
    asked = 0;
    EXPECT_EQ(CloudNetPDSBase::acquireUploadHashPermit(quick, soon, nullptr), net::StopRequested) << "may not pass";
    {
        UploadHashPermitGuard beside(elsewhere, {});
        EXPECT_EQ(beside.result(), 0);
    }
    set("UploadHashParallel", 0);  // counts as 1
    asked = 0;
    EXPECT_EQ(UploadHashPermitGuard(elsewhere, soon).result(), net::StopRequested) << "waits for the process";
    set("UploadHashParallel", 2);

    std::atomic<bool> granted{false};
    // Nothing stops this request, so join() returns only if release() lets it through.
    std::thread waiter([&] { granted = UploadHashPermitGuard(second, {}).result() == 0; });
    EXPECT_TRUE(QFile::remove(first));  // holder.release() must also work without the file
    holder.release();
    waiter.join();
    EXPECT_TRUE(granted);
    EXPECT_EQ(UploadHashPermitGuard(second, now).result(), net::StopRequested) << "stopped, though one is free";
}
