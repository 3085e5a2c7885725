/*
 * Checks when a folder for downloads may be created and when it counts as lying on a missing disk.
 * One temporary folder holds the disk, a second one is the system root, so that the tests can
 * write their own etc/fstab. The tests prepare folders, settings or the environment, call
 * chooseForDownloads() and then look at the file system, isWithoutItsDisk() or the setting. The
 * fixture resets the system root and the setting afterwards, because both outlive a single test.
 */
#include "transfer/targetfolder.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QTemporaryDir>

#include "base/settings.h"
#include "platform/systemfiles.h"
#include "tests/base/testkit.h"
#include "tests/platform/wholefiles.h"

namespace {

constexpr char Key[] = "DownloadDisks";

struct TargetFolder : testing::Test {
    TargetFolder() { setSystemRoot(system.path()); }
    ~TargetFolder() override {
        setSystemRoot({});
        SettingsSingleton::instance()->setValue(Key, QStringList());
    }
    static QStringList disks() { return SettingsSingleton::instance()->getValue(Key).toStringList(); }

    QTemporaryDir folder, system;
    // Both paths are built from `folder`, so it has to be declared before them. The blank in the
    // name matters for fstab, where it must be escaped.
    const QString disk = folder.filePath("my disk"), films = disk + "/Films";
};

// The user chooses a folder for downloads. It would lie on a disk that isn't mounted.
TEST_F(TargetFolder, IsOnlyMadeIfItsMissingDiskWasGivenUp) {
    constexpr char Listed[] = "/dev/sda1 / ext4\nnas:/all %1 nfs defaults 0 0\n", Removed[] = "# nas:/all %1 nfs\n";
    // Compare "/backup" with "/letter": both are plain files on a known disk, but only the second
    // disk has lost its line in fstab, so only there is the folder made.
    const struct {
        const char* what;
        bool isKnown;      // the library has downloaded to the disk before
        const char* file;  // beneath the disk; with "/" at the end: a folder; null: the disk's folder is gone, too
        const char* fstab;
        bool isMade;
    } cases[] = {
        {"an empty folder", true, "", Removed, false},
        {"a hidden mark of the administrator", true, "/.not-mounted", Removed, false},
        {"a folder that was created again", true, "/Music/", Removed, false},
        {"no folder at all", true, nullptr, Removed, false},
        {"what a backup has written by mistake", true, "/backup", Listed, false},
        {"the user's files", true, "/letter", Removed, true},
        {"the first download, before the disk is mounted", false, "", Listed, false},
        {"the first download, to a folder that was created again", false, "/Music/", Listed, false},
        {"the first download, to a folder that is in use without the disk", false, "/letter", Listed, true},
        {"an ordinary folder", false, "", Removed, true},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.what);
        SettingsSingleton::instance()->setValue(Key, test.isKnown ? QStringList{disk} : QStringList());
        QDir(disk).removeRecursively();
        // Drops what follows the last slash: "/Music/" gives "/Music", while "/letter" and "" give
        // nothing, so that only the disk's own folder is made.
        if (test.file) QDir().mkpath(disk + QString(test.file).section('/', 0, -2));
        if (test.file && *test.file && !QString(test.file).endsWith('/')) writeFile(disk + test.file, "text");
        // Blanks separate the fields of fstab, so a blank within a path is written as \040.
        const QByteArray place = disk.toUtf8().replace(' ', "\\040");
        writeFile(system.filePath("etc/fstab"), QByteArray(test.fstab).replace("%1", place));
        // The second choice must end like the first, which may already have made the folder or
        // changed the setting.
        for (int times = 0; times < 2; ++times) {
            chooseForDownloads(films);
            EXPECT_EQ(QDir(films).exists(), test.isMade);
            EXPECT_EQ(isWithoutItsDisk(films), !test.isMade);
        }
    }
}

TEST_F(TargetFolder, RemembersTheDiskOnWhichItLies) {
    for (const QString& chosen : {disk, films}) {
        SettingsSingleton::instance()->setValue(Key, QStringList());
        // The link leads into another file system without the rights that a real mount needs.
        // "Films" can't be created in there, but its disk must be remembered nevertheless.
        ASSERT_TRUE(QFile::link("/proc", disk));  // a mounted disk
        chooseForDownloads(chosen);
        EXPECT_EQ(disks(), QStringList{disk});
        EXPECT_FALSE(isWithoutItsDisk(chosen));
        // Without the link only the setting still tells that a disk belongs here.
        ASSERT_TRUE(QFile::remove(disk));
        EXPECT_TRUE(isWithoutItsDisk(chosen));
    }
}

TEST_F(TargetFolder, IsMadeAlsoIfTheHomeHasARelativePath) {
    const QByteArray home = qgetenv("HOME");
    qputenv("HOME", "home");
    chooseForDownloads(films);
    qputenv("HOME", home);
    EXPECT_TRUE(QDir(films).exists());
}

}  // namespace
