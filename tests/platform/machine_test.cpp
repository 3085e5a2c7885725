/*
 * Checks what the library reads from the system about processor, memory, graphics, disks and
 * volumes. Most tests write small files and links into a FakeSystem, which the library reads in
 * place of the real /proc and /sys, and compare the answers with known numbers. The paths asked
 * about are real, so deviceNumberOf() joins the two: it names a link in the made-up /sys after the
 * device of a real folder. The root is one setting for the whole process, so only one FakeSystem
 * can be in use at a time.
 */
#include "platform/machine.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>

#include <QDir>
#include <QElapsedTimer>
#include <QFile>
#include <QRegularExpression>
#include <QTemporaryDir>

#include "platform/disks.h"
#include "platform/mounts.h"
#include "platform/systemfiles.h"
#include "platform/volumes.h"
#include "wholefiles.h"

namespace {
// A temporary folder that stands for the system's /proc and /sys.
struct FakeSystem {
    QTemporaryDir dir{"/dev/shm/system-XXXXXX"};
    FakeSystem() { setSystemRoot(dir.path()); }
    // Runs before `dir` is deleted, so the library isn't left with a root that is gone.
    ~FakeSystem() { setSystemRoot({}); }

    void file(const QString& path, const QByteArray& content) const {
        QDir().mkpath(QFileInfo(dir.path() + path).path());
        writeFile(dir.path() + path, content);
    }
};
struct Machine : testing::Test, FakeSystem {};
struct Disks : testing::Test, FakeSystem {};
struct Volumes : testing::Test, FakeSystem {};

// Gives the form that names the links in /sys/dev/block, such as "8:1".
QString deviceNumberOf(const char* path) {
    struct stat facts {};
    stat(path, &facts);
    return QString("%1:%2").arg(major(facts.st_dev)).arg(minor(facts.st_dev));
}
}  // namespace

TEST_F(Machine, LoadIsTheBusyShareOfTheTimeBetweenTwoSamples) {
    ProcessorTimes before, after;
    // There is no /proc/stat yet, so reading has to fail.
    EXPECT_FALSE(readProcessorTimes(before));
    file("/proc/stat", "cpu  100 0 100 700 100 0 0 0 50 0\ncpu0 1 1 1 1\n");
    ASSERT_TRUE(readProcessorTimes(before));
    // The first eight columns grow by 50, 10, 10, 20, 10, 0, 0 and 0, together 100. Idle time and
    // waiting for disks are 20 + 10 of it, which leaves 70 busy. The ninth column, time of guests,
    // grows by 40 but is already part of the first. Counted twice, it would give 110 of 140, or
    // 78.
    file("/proc/stat", "cpu  150 10 110 720 110 0 0 0 90 0\ncpu0 1 1 1 1\n");
    ASSERT_TRUE(readProcessorTimes(after));
    EXPECT_EQ(processorLoad(before, after), 70);
    // No time has passed between equal samples. The load is then 0, without a division by zero.
    EXPECT_EQ(processorLoad(after, after), 0);
}

TEST_F(Machine, NamesComeFromTheKernelAndTheListOfDevices) {
    file("/proc/meminfo", "MemTotal:  2048 kB\nMemFree: 1 kB\nMemAvailable:   1024 kB\n");
    file("/proc/cpuinfo", "processor : 0\nmodel name\t: Fast 9000\nflags : x\n");
    file("/sys/class/dmi/id/product_name", "Book 7\n");
    // The list holds traps for the search: 0001 also exists under another maker, and the line with
    // two tabs describes a subsystem, not a device.
    file("/usr/share/misc/pci.ids",
         "# list\n00aa  Other\n\t0001  Wrong\n00ab  Maker Inc.\n\t0000  Zero\n\t\t00ab 0001  Sub\n\t0001  "
         "Card X\n00ac  Next\n");
    const auto device = [&](const QString& slot, const QByteArray& kind, const QByteArray& maker,
                            const QByteArray& id) {
        file("/sys/bus/pci/devices/" + slot + "/class", kind + '\n');
        file("/sys/bus/pci/devices/" + slot + "/vendor", "0x" + maker + '\n');
        file("/sys/bus/pci/devices/" + slot + "/device", "0x" + id + '\n');
    };
    // The first adapter is found by maker and device. The second is left out, because its class
    // begins with 02 and not with 03 for displays. The third has an unknown device, so only its
    // maker is named. The fourth has an unknown maker, so its numbers are shown.
    device("0000:00:01.0", "0x030000", "00ab", "0001");
    device("0000:00:02.0", "0x020000", "00ab", "0000");
    device("0000:00:03.0", "0x030200", "00ab", "0099");
    device("0000:00:04.0", "0x030000", "ffff", "0001");

    MemorySizes memory;
    ASSERT_TRUE(readMemorySizes(memory));
    EXPECT_EQ(memory.available, 1 << 20);
    EXPECT_EQ(memory.total, 2 << 20);
    EXPECT_EQ(processorName(), "Fast 9000");
    EXPECT_EQ(productName(), "Book 7");
    EXPECT_EQ(graphicsAdapters(), QStringList({"Maker Inc. Card X", "Maker Inc.", "PCI ffff:0001"}));
}

TEST(MachineId, StaysTheSame) {
    if (!QFile::exists("/etc/machine-id")) GTEST_SKIP() << "this system has no id";
    EXPECT_TRUE(QRegularExpression("^[0-9A-F]{8}(-[0-9A-F]{4}){3}-[0-9A-F]{12}$").match(machineId()).hasMatch());
    EXPECT_EQ(machineId(), machineId());
}

// Files under /dev/shm have no block device. So the table of mounts tells on which kind of disk they lie.
TEST(DiskKinds, TheKindComesFromWhatLiesBeneath) {
    struct {
        const char* mount;
        const char* beneath;
        DiskKind kind;
        DiskBus bus;
    } const cases[] = {
        {"tmpfs tmpfs rw", nullptr, DiskKind::Memory, DiskBus::Unknown},
        {"nfs4 server:/share rw", nullptr, DiskKind::Network, DiskBus::Unknown},
        {"strange none rw", nullptr, DiskKind::Unknown, DiskBus::Unknown},
        {"overlay overlay rw,lowerdir=/a,upperdir=/,workdir=/b", "ata1/block/sda/sda1", DiskKind::Rotating,
         DiskBus::Ata},
        {"overlay overlay rw,upperdir=/", "nvme/nvme0/nvme0n1", DiskKind::SolidState, DiskBus::Nvme},
    };
    for (const auto& one : cases) {
        // A new system for each case, so that no link of the former one is left.
        const FakeSystem system;
        system.file("/sys/devices/pci/ata1/block/sda/queue/rotational", "1\n");
        // The partition has no queue folder of its own. The answer for sda1 has to come from the
        // disk above it.
        system.file("/sys/devices/pci/ata1/block/sda/sda1/partition", "1\n");
        system.file("/sys/devices/pci/nvme/nvme0/nvme0n1/queue/rotational", "0\n");
        system.file(
            "/proc/self/mountinfo",
            QByteArray("1 1 0:1 / / rw - rootfs none rw\n2 1 0:2 / /dev/shm rw shared:1 - ") + one.mount + '\n');
        QDir().mkpath(system.dir.path() + "/sys/dev/block");
        if (one.beneath) {
            // An overlay has no device itself. Its upperdir is "/", so the kind is that of the
            // device on which the real "/" lies, and this link leads from there to the made-up
            // disk.
            ASSERT_TRUE(QFile::link(QString("../../devices/pci/") + one.beneath,
                                    system.dir.path() + "/sys/dev/block/" + deviceNumberOf("/")));
        }
        const Disk disk = diskOf(system.dir.filePath("not/there/yet"));
        EXPECT_EQ(disk.kind, one.kind) << one.mount;
        EXPECT_EQ(disk.bus, one.bus) << one.mount;
    }
}

TEST_F(Disks, LoadIsKnownFromTheSecondSampleOn) {
    const QString beneath = dir.path() + "/sys/dev/block/";
    // The ninth number is the count of requests under way, here 2. The tenth is the time in
    // milliseconds that the disk has been busy.
    file("/sys/devices/sda/stat", "1 2 3 4 5 6 7 8 2 1000 11\n");
    file("/sys/devices/sda/dev", "8:0\n");
    QDir().mkpath(beneath);
    // Makes the folder of this test count as lying on sda.
    ASSERT_TRUE(QFile::link("../../devices/sda", beneath + deviceNumberOf("/dev/shm")));
    const DiskLoad first = diskLoad(dir.path());
    EXPECT_EQ(first.busyPercent, -1);
    EXPECT_EQ(first.queueDepth, 2);
    EXPECT_GE(first.device, 0);
    // The busy time grows by 899 seconds, far more than can pass during the test, so the share has
    // to stop at 100.
    file("/sys/devices/sda/stat", "1 2 3 4 5 6 7 8 0 900000 11\n");
    QElapsedTimer timer;
    timer.start();
    DiskLoad later;
    // A sample may still give -1 if it follows the first too closely, so the call is repeated for
    // up to 10 seconds.
    do {
        later = diskLoad(dir.path());
    } while (later.busyPercent < 0 && !timer.hasExpired(10000));
    EXPECT_EQ(later.busyPercent, 100);
}

TEST(DisksReal, AnAssumptionAppliesToAFolderAndAllBelowIt) {
    QTemporaryDir dir;
    const DiskKind real = diskOf(dir.path()).kind;
    assumeDiskKind(dir.path(), DiskKind::Rotating);
    assumeDiskKind(dir.filePath("fast/"), DiskKind::SolidState);
    EXPECT_EQ(diskOf(dir.filePath("a/b")).kind, DiskKind::Rotating);
    EXPECT_EQ(diskOf(dir.filePath("fast/b")).kind, DiskKind::SolidState);
    // Only whole folder names count: "faster" begins with "fast" but isn't inside it, so the
    // assumption for the outer folder applies.
    EXPECT_EQ(diskOf(dir.filePath("faster")).kind, DiskKind::Rotating);
    EXPECT_EQ(diskOf(dir.path() + "2").kind, real);
    // Unknown takes an assumption back. The slash at the end makes no difference, as "fast/" was
    // set and "fast" is removed.
    assumeDiskKind(dir.path(), DiskKind::Unknown);
    assumeDiskKind(dir.filePath("fast"), DiskKind::Unknown);
    EXPECT_EQ(diskOf(dir.filePath("fast/b")).kind, real);
}

TEST_F(Volumes, NothingIsAskedOfANetworkDiskToTellWhereAPathLeads) {
    const QTemporaryDir place;
    // The expected paths start with this root, so it must not contain links that placeOf() would
    // resolve.
    const QString root = QFileInfo(place.path()).canonicalFilePath();
    ASSERT_TRUE(QDir(root).mkpath("disk/in") && QDir(root).mkdir("nas"));
    for (const auto& [target, link] :
         {std::pair("disk/in", "way"), {"nas", "far"}, {"disk", "nas/back"}, {"loop", "loop"}})
        ASSERT_TRUE(QFile::link(root + '/' + target, root + '/' + link));
    const QVector<Mount> all{{"8:1", "/", "ext4", {}, {}}, {"0:50", root + "/nas", "nfs4", {}, {}}};
    // In the second case the link is followed before ".." is applied: way is disk/in, and its
    // parent is disk. Shortening the text first would give "f". In the last case far leads to nas,
    // a network disk. There "back" stays as it is, although it is a link to disk.
    const struct {
        const char *path, *leadsTo;
    } cases[] = {{"way/f", "disk/in/f"},
                 {"way//./../f", "disk/f"},
                 {"disk/gone/f", "disk/gone/f"},
                 {"far/back/f", "nas/back/f"}};
    for (const auto& [path, leadsTo] : cases) EXPECT_EQ(placeOf(all, root + '/' + path), root + '/' + leadsTo);
    EXPECT_EQ(placeOf(all, "/"), "/");
    placeOf(all, root + "/loop/f");  // must come to an end
    // Here even "/" is a network disk. Links are followed all the same.
    const QVector<Mount> atHome{{"0:50", "/", "nfs4", {}, {}}};
    EXPECT_EQ(placeOf(atHome, root + "/way"), root + "/disk/in") << "a whole system on the network";
}

TEST_F(Volumes, AUserKeepsFilesAtHomeAndOnWhatIsMountedBesides) {
    // userVolumes() ignores disks that are mounted below /tmp or /root. So the test needs a folder elsewhere.
    QTemporaryDir media((QFileInfo("/srv").isWritable() ? "/srv" : QDir::homePath()) + "/volumes-XXXXXX");
    const QString place = QFileInfo(media.path()).absoluteFilePath();
    for (const char* name : {"My Disk", "again", "readonly", "share"}) ASSERT_TRUE(QDir(place).mkdir(name));
    const auto mount = [&](const QByteArray& device, const QString& point, const QByteArray& rest) {
        // The table of mounts writes a space as \040, because spaces separate its columns.
        return "1 1 " + device + " / " + QFile::encodeName(point).replace(" ", "\\040") + ' ' + rest + '\n';
    };
    file("/proc/self/mountinfo", mount("8:1", "/", "rw - ext4 /dev/sda1 rw") +
                                     mount("8:2", "/boot", "rw - ext4 /dev/sda2 rw") +
                                     mount("8:17", place + "/My Disk", "rw shared:9 - vfat /dev/sdb1 rw") +
                                     mount("8:17", place + "/again", "rw - vfat /dev/sdb1 rw") +
                                     mount("8:33", place + "/readonly", "ro - iso9660 /dev/sdc1 ro") +
                                     mount("0:50", place + "/share", "rw - tmpfs tmpfs rw"));
    const QVector<Volume> volumes = userVolumes();
    // Two of six remain: "/", for which the home folder stands, and "My Disk". "again" is the same
    // device 8:17 a second time.
    ASSERT_EQ(volumes.size(), 2);
    EXPECT_EQ(volumes[0].root, QDir::homePath() + '/');
    EXPECT_TRUE(volumes[0].isSystem);
    EXPECT_EQ(volumes[1].root, place + "/My Disk/");
    EXPECT_FALSE(volumes[1].isSystem);
    // Both mounts of 8:17 have the same root, the one that is listed first.
    EXPECT_EQ(volumeRoot(place + "/again/not/there"), place + "/My Disk");
    EXPECT_EQ(volumeRoot(place), "/");
    // The made-up table doesn't list /proc, so this answer comes from the real system.
    EXPECT_TRUE(isMountPoint("/proc"));
    EXPECT_FALSE(isMountPoint("/proc/self"));
}

TEST_F(Volumes, AMemoryCardIsKnownByTheIdThatItHasNow) {
    const QString place = dir.path();
    EXPECT_EQ(volumeId(place), "");
    const auto link = [&](const QString& path, const QString& target) {
        QDir().mkpath(QFileInfo(place + path).path());
        // QFile::link() fails if the name exists, so the former link has to go first.
        QFile::remove(place + path);
        ASSERT_TRUE(QFile::link(target, place + path));
    };
    link("/sys/dev/block/" + deviceNumberOf(qPrintable(place)), "../../devices/usb/sdb/sdb1");
    EXPECT_EQ(volumeId(place), "") << "a container may have no list of ids";
    link("/dev/disk/by-uuid/0000-0001", "../../sda1");
    // The targets don't exist here, so the match rests on the text of the links: both this one and
    // the one in /sys end in sdb1.
    link("/dev/disk/by-uuid/7F36-734E", "../../sdb1");
    EXPECT_EQ(volumeId(place), "7F36-734E");
    link("/dev/disk/by-uuid/7F36-734E", "../../sdc1");
    link("/dev/disk/by-uuid/0A11-22BB", "../../sdb1");
    EXPECT_EQ(volumeId(place), "0A11-22BB") << "another card in the same reader";
    // The id isn't taken from the folder above if the path itself is missing.
    EXPECT_EQ(volumeId(place + "/gone"), "");
}

TEST(VolumeSpace, IsMeasuredForPathsThatDontExistYet) {
    VolumeSpace space;
    ASSERT_TRUE(readVolumeSpace("/dev/shm/not/there", space));
    EXPECT_GT(space.free, 0);
    EXPECT_GE(space.total, space.free);
}
