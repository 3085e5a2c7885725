#include "platform/disks.h"

#include <sys/stat.h>
#include <sys/sysmacros.h>

#include <QDir>
#include <QElapsedTimer>
#include <QFileInfo>
#include <QHash>
#include <QMap>
#include <mutex>

#include "platform/lasting.h"
#include "platform/mounts.h"
#include "platform/systemfiles.h"
#include "platform/volumes.h"

namespace {
constexpr qint64 rememberedMs = 60000;  // after that, a disk's kind is read again: another disk may have its number now
constexpr qint64 shortestSampleMs = 500;
constexpr qint64 longestSampleMs = 10000;  // an older sample says nothing about the current load

struct KnownDisk {
    Disk disk;
    QString folder;  // the disk's folder in /sys; empty if there is no block device
    QElapsedTimer age;
};

struct LoadSample {
    QElapsedTimer age;
    qint64 busyMs = 0;
    int busyPercent = -1;
};

struct Memory {
    std::mutex mutex;                     // guards the members below; not held while the system is asked
    QHash<QString, KnownDisk> disks;      // key: the file system's device number
    QHash<QString, LoadSample> samples;   // key: the disk's folder in /sys
    QMap<QString, DiskKind> assumptions;  // set by assumeDiskKind(); key: the folder
};
Memory& memory() { return lasting<memory>(); }
using Lock = std::lock_guard<std::mutex>;

bool readDevice(const QString& path, dev_t& device) {
    struct stat facts {};
    if (stat(QFile::encodeName(path).constData(), &facts) != 0) return false;
    device = S_ISBLK(facts.st_mode) ? facts.st_rdev : facts.st_dev;
    return true;
}

// Returns the folder in /sys of the disk with this number, or an empty text if there is none. For a partition, that is
// the folder of the whole disk.
QString blockFolder(dev_t device) {
    const QString link = QString("/sys/dev/block/%1:%2").arg(major(device)).arg(minor(device));
    const QString folder = QFileInfo(systemPath(link)).canonicalFilePath().mid(systemPath({}).size());
    const bool isPartition = !folder.isEmpty() && QFileInfo::exists(systemPath(folder + "/partition"));
    return isPartition ? folder.left(folder.lastIndexOf('/')) : folder;
}

DiskBus busOf(const QString& folder) {
    static const QVector<QPair<QString, DiskBus>> marks{{"/usb", DiskBus::Usb},        {"/nvme", DiskBus::Nvme},
                                                        {"/ata", DiskBus::Ata},        {"/mmc", DiskBus::Card},
                                                        {"/virtio", DiskBus::Virtual}, {"/virtual/", DiskBus::Virtual}};
    for (const auto& [mark, bus] : marks)
        if (folder.contains(mark)) return bus;
    return DiskBus::Unknown;
}

KnownDisk examineBlockDevice(const QString& folder) {
    const QByteArray rotating = readSystemFile(folder + "/queue/rotational").trimmed();
    // The disk of a virtual machine usually reports 1 (rotating). But there is hardly ever a single rotating disk
    // behind it, so it counts as solid-state.
    const bool isSolid = rotating == "0" || folder.contains("/virtio");
    const DiskKind kind = rotating.isEmpty() ? DiskKind::Unknown : isSolid ? DiskKind::SolidState : DiskKind::Rotating;
    return {{kind, busOf(folder)}, folder, {}};
}

// Some file systems have a device number that belongs to no disk. Returns where such a file system stores its bytes: on
// the device that it was mounted from, or, for an overlay, in a folder of another file system.
QString placeBeneath(const Mount& mount) {
    if (mount.source.startsWith("/dev/")) return QFile::decodeName(mount.source);
    const QByteArray upper = "upperdir=";
    for (const QByteArray& option : mount.options.split(','))
        if (option.startsWith(upper)) return QFile::decodeName(option.mid(upper.size()));
    return {};
}

KnownDisk examine(const QString& path, int depth = 0) {
    dev_t device = 0;
    if (!readDevice(path, device)) return {};
    const QString folder = blockFolder(device);
    if (!folder.isEmpty()) return examineBlockDevice(folder);

    const QVector<Mount> all = mounts();
    const Mount* mount = mountOf(all, QFileInfo(path).canonicalFilePath());
    if (!mount) return {};
    if (mount->type == "tmpfs" || mount->type == "ramfs") return {{DiskKind::Memory, DiskBus::Unknown}, {}, {}};
    if (isOnNetwork(*mount)) return {{DiskKind::Network, DiskBus::Unknown}, {}, {}};
    const QString beneath = placeBeneath(*mount);
    constexpr int deepest = 3;
    return beneath.isEmpty() || depth == deepest ? KnownDisk() : examine(beneath, depth + 1);
}

KnownDisk findDisk(const QString& path) {
    dev_t device = 0;
    QString part = path;
    if (!readDevice(part, device)) {
        part = existingPart(path);
        if (!readDevice(part, device)) return {};
    }
    // Tests with a /sys of their own have keys of their own, so that they don't find the disks of other tests.
    const QString key = systemPath(QString::number(device));
    {
        const Lock lock(memory().mutex);
        const auto found = memory().disks.constFind(key);
        if (found != memory().disks.constEnd() && !found->age.hasExpired(rememberedMs)) return *found;
    }
    KnownDisk disk = examine(part);
    disk.age.start();
    const Lock lock(memory().mutex);
    memory().disks.insert(key, disk);
    return disk;
}

// Each thread remembers its last answer for a second: most callers soon ask for the same folder again, for the next
// file.
KnownDisk knownDisk(const QString& path) {
    constexpr qint64 momentMs = 1000;
    struct Latest {
        QString path;
        KnownDisk disk;
        QElapsedTimer age;
    };
    thread_local Latest latest;
    const QString place = systemPath(path);
    if (!latest.age.isValid() || latest.age.hasExpired(momentMs) || latest.path != place) {
        latest = {place, findDisk(path), {}};
        latest.age.start();
    }
    return latest.disk;
}

DiskKind assumedKind(const QString& path) {
    const Lock lock(memory().mutex);
    DiskKind kind = DiskKind::Unknown;
    // The map is sorted, so inner folders come after outer ones and override them.
    for (auto it = memory().assumptions.constBegin(); it != memory().assumptions.constEnd(); ++it)
        if (path == it.key() || path.startsWith(it.key() + '/')) kind = *it;
    return kind;
}

int busySince(LoadSample& sample, qint64 busyMs) {
    const bool isFresh = sample.age.isValid() && !sample.age.hasExpired(longestSampleMs);
    if (isFresh && !sample.age.hasExpired(shortestSampleMs)) return sample.busyPercent;
    sample.busyPercent =
        isFresh ? int(qBound<qint64>(0, (busyMs - sample.busyMs) * 100 / sample.age.elapsed(), 100)) : -1;
    sample.busyMs = busyMs;
    sample.age.start();
    return sample.busyPercent;
}
}  // namespace

Disk diskOf(const QString& path) {
    const DiskKind assumed = assumedKind(path);
    Disk disk = knownDisk(path).disk;
    if (assumed != DiskKind::Unknown) disk.kind = assumed;
    return disk;
}

DiskLoad diskLoad(const QString& path) {
    const KnownDisk disk = knownDisk(path);
    if (disk.folder.isEmpty()) return {};
    // In the file "stat", the ninth number counts the requests that the disk is working on. The tenth tells for how
    // many milliseconds it has had any requests.
    const QList<QByteArray> figures = readSystemFile(disk.folder + "/stat").simplified().split(' ');
    if (figures.size() < 10) return {};
    DiskLoad load;
    const QList<QByteArray> number = readSystemFile(disk.folder + "/dev").trimmed().split(':');
    load.device = (number[0].toInt() << 8) + number.value(1).toInt();
    load.queueDepth = figures[8].toInt();
    const Lock lock(memory().mutex);
    load.busyPercent = busySince(memory().samples[systemPath(disk.folder)], figures[9].toLongLong());
    return load;
}

void assumeDiskKind(const QString& folder, DiskKind kind) {
    const Lock lock(memory().mutex);
    const QString key = QDir::cleanPath(folder);
    if (kind == DiskKind::Unknown)
        memory().assumptions.remove(key);
    else
        memory().assumptions.insert(key, kind);
}
