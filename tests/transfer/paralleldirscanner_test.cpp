/*
 * Scans a temporary tree and checks which entries reach the callbacks, when a scan ends early and
 * how an unlistable folder is reported. The fixture builds the tree and a `visit` callback that
 * collects relative paths. Each test then sets further options before it scans.
 */
#include "transfer/paralleldirscanner.h"

#include <gtest/gtest.h>

#include <QSet>
#include <QTemporaryDir>
#include <mutex>

#include "tests/platform/wholefiles.h"

class DirScan : public testing::Test {
protected:
    DirScan() {
        QDir(dir.path()).mkpath("a/b");
        QDir(dir.path()).mkpath("empty");
        for (int i = 0; i < 1200; i++) writeFile(dir.filePath(QString("f%1").arg(i)), "");
        writeFile(dir.filePath("a/b/.deep"), "");
        // This link leads back to the root, so a scan that followed it would go round in circles.
        QFile::link(dir.path(), dir.filePath("a/loop"));
        options.visit = [this](const CXFileInfo& entry) {
            std::lock_guard<std::mutex> lock(mutex);
            const QString path = QDir(dir.path()).relativeFilePath(entry.absoluteFilePath());
            // Catches an entry that is reported twice, which the size of the set alone would hide.
            EXPECT_FALSE(seen.contains(path)) << path.toStdString();
            seen.insert(path);
        };
    }
    QTemporaryDir dir;
    ScanOptions options;
    std::mutex mutex;  // guards `seen`
    QSet<QString> seen;
};

TEST_F(DirScan, SeesEveryEntryOnceAndFollowsNoLinks) {
    EXPECT_EQ(ParallelDirScanner::scan(dir.path(), options), 0);
    // The 1200 files, and the folders "a" and "empty".
    EXPECT_EQ(seen.size(), 1200 + 2);
    // Without this, the second scan's entries would count as duplicates.
    seen.clear();
    options.recursive = true;
    EXPECT_EQ(ParallelDirScanner::scan(dir.path(), options), 0);
    // Recursion adds "a/b" and "a/b/.deep". The link "a/loop" is not reported either.
    EXPECT_EQ(seen.size(), 1200 + 4);
    EXPECT_TRUE(seen.contains("a/b/.deep"));
}

TEST_F(DirScan, EndsWhereItIsToldTo) {
    options.recursive = options.checkRoot = true;
    // Stopping at a folder inside the tree keeps its content out, but the scan still succeeds.
    options.stop = [](const CXFileInfo& entry) { return entry.fileName() == "b"; };
    EXPECT_EQ(ParallelDirScanner::scan(dir.path(), options), 0);
    EXPECT_FALSE(seen.contains("a/b/.deep"));
    seen.clear();
    // With checkRoot the root itself is asked about too, so the scan fails before it visits
    // anything.
    options.stop = [](const CXFileInfo&) { return true; };
    EXPECT_EQ(ParallelDirScanner::scan(dir.path(), options), -1);
    EXPECT_TRUE(seen.isEmpty());
}

TEST_F(DirScan, TellsOfAFolderThatCantBeListed) {
    QStringList unreadable;
    options.unreadable = [&](const QString& path) { unreadable.append(path); };
    ParallelDirScanner::scan(dir.filePath("gone"), options);
    EXPECT_EQ(unreadable, QStringList{dir.filePath("gone")});
}
