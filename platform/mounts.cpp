#include "platform/mounts.h"

#include <QDir>
#include <QFile>
#include <algorithm>

#include "platform/systemfiles.h"

namespace {
// Decodes a text of the mount table, in which a space, for example, is written as \040.
QByteArray unescaped(QByteArray text) {
    for (int at = text.indexOf('\\'); at >= 0; at = text.indexOf('\\', at + 1)) {
        bool isNumber = false;
        const int character = text.mid(at + 1, 3).toInt(&isNumber, 8);
        if (isNumber) text.replace(at, 4, QByteArray(1, char(character)));
    }
    return text;
}

bool holds(const QString& folder, const QString& path) {
    return folder == "/" || (path.startsWith(folder) && (path.size() == folder.size() || path[folder.size()] == '/'));
}
}  // namespace

QVector<Mount> mounts() {
    QVector<Mount> all;
    for (const QByteArray& line : readSystemFile("/proc/self/mountinfo").split('\n')) {
        // Columns: number, parent, device, root, mount point, options, any number of tags, a hyphen, type, source,
        // options
        const QList<QByteArray> columns = line.split(' ');
        const int hyphen = columns.indexOf("-", 6);
        if (hyphen < 0 || columns.size() < hyphen + 4) continue;
        all.append({columns[2], QFile::decodeName(unescaped(columns[4])), columns[hyphen + 1],
                    unescaped(columns[hyphen + 2]), columns[5] + ',' + columns[hyphen + 3]});
    }
    return all;
}

bool isInFstab(const QString& folder) {
    const QList<QByteArray> lines = readSystemFile("/etc/fstab").split('\n');
    return std::any_of(lines.begin(), lines.end(), [&folder](const QByteArray& line) {
        const QList<QByteArray> columns = line.simplified().split(' ');  // device, folder, type, options
        return !columns[0].startsWith('#') && columns.size() > 1 &&
               QDir::cleanPath(QFile::decodeName(unescaped(columns[1]))) == folder;
    });
}

const Mount* mountOf(const QVector<Mount>& all, const QString& path) {
    const Mount* best = nullptr;
    for (const Mount& mount : all)  // a later mount on the same folder covers the earlier one
        if (holds(mount.point, path) && (!best || mount.point.size() >= best->point.size())) best = &mount;
    return best;
}

bool isOnNetwork(const Mount& mount) {
    static const QList<QByteArray> types{"9p", "afs", "ceph", "cifs", "fuse.sshfs", "nfs", "nfs4", "smb3", "virtiofs"};
    return types.contains(mount.type);
}

// Returns whether the mount's disk may never answer, as network disks do. The disk with the user's home is never
// counted, since nothing works without it anyway.
static bool mayNeverAnswer(const QVector<Mount>& all, const Mount& mount) {
    const bool isOfOthers = isOnNetwork(mount) || mount.type == "autofs" || mount.type.startsWith("fuse");
    return isOfOthers && &mount != mountOf(all, QDir::homePath());
}

QString placeOf(const QVector<Mount>& all, const QString& path) {
    constexpr int MostLinks = 40;  // the same limit as in the kernel
    QString place;                 // what is resolved so far
    QStringList rest = path.split('/', Qt::SkipEmptyParts);
    for (int links = 0; !rest.isEmpty() && links < MostLinks;) {
        const QString part = rest.takeFirst();
        if (part == "..") place.truncate(qMax(0, place.lastIndexOf('/')));
        if (part == "." || part == "..") continue;
        place += '/' + part;
        const Mount* mount = mountOf(all, place);
        if (mount && mayNeverAnswer(all, *mount)) break;
        const QString target = QFile::symLinkTarget(place);
        if (target.isEmpty()) continue;
        rest = target.split('/', Qt::SkipEmptyParts) + rest;
        place.clear();
        links++;
    }
    return place.isEmpty() && rest.isEmpty() ? "/" : (QStringList(place) + rest).join('/');
}
