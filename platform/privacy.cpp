#include "platform/privacy.h"

#include <fcntl.h>
#include <linux/magic.h>
#include <linux/openat2.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/vfs.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <QDir>
#include <QFileInfo>
#include <QUuid>
#include <cerrno>
#include <climits>
#include <optional>

#include "platform/descriptor.h"
#include "platform/systemfiles.h"

namespace {

constexpr mode_t ForOthers = S_IRWXG | S_IRWXO;
constexpr int MostNames = 1000;  // how many names are tried at most if the wanted one is taken

bool look(const QByteArray& path, struct stat& facts) { return lstat(path.constData(), &facts) == 0; }

QByteArray folderOf(const QByteArray& path) {
    const int end = path.lastIndexOf('/');
    return end < 0 ? "." : path.left(qMax(1, end));
}

// Returns whether new files in the folder would belong to this owner. Network disks may give all files to one owner, no
// matter who creates them. To find out, this creates a file for a moment.
bool wouldOwnNewFiles(uid_t owner, const QByteArray& folder) {
    QByteArray name = folder + "/.ownerXXXXXX";
    const int file = mkostemp(name.data(), O_CLOEXEC);
    if (file < 0) return false;
    struct stat facts {};
    const bool isSame = fstat(file, &facts) == 0 && facts.st_uid == owner;
    unlink(name.constData());
    close(file);
    return isSame;
}

bool isOfAnotherUser(const QByteArray& path, const struct stat& facts) {
    if (facts.st_uid == geteuid()) return false;
    const QByteArray above = folderOf(path);
    struct stat folder {};
    const bool isOfFoldersOwner = stat(above.constData(), &folder) == 0 && facts.st_uid == folder.st_uid;
    return !isOfFoldersOwner && !wouldOwnNewFiles(facts.st_uid, above);
}

// Opens a path. isLedAway() then tells whether a link of another user has led out of the link's folder.
//
// A path with links is opened folder by folder, each from the one before it. So nobody can replace a folder by a link
// after it was checked.
class JudgedWay {
public:
    int open(int from, const QByteArray& path, int flags) {
        const int direct = openWithoutLinks(from, path, flags);
        if (direct >= 0 || path.isEmpty() || errno == ENAMETOOLONG)
            return direct;  // opened, or no program can open the path: it is empty or too long
        QList<QByteArray> parts{path.startsWith('/') ? "/" : "."};
        for (const QByteArray& part : path.split('/'))
            if (!part.isEmpty()) parts << part;
        if (path.endsWith('/')) parts << ".";  // "." exists only in folders, so "file/" fails
        std::optional<Descriptor> folder;
        for (const int linksBefore = m_links; m_links == linksBefore;) {
            const QByteArray part = parts.takeFirst();
            const int next =
                enter(folder ? folder->number : from, part, parts.isEmpty() ? flags : O_PATH | O_DIRECTORY);
            if (next < 0 || parts.isEmpty()) return next;
            folder.emplace(next);
        }
        return open(folder->number, parts.join('/'), flags);
    }
    bool isLedAway() const { return m_isLedAway; }

private:
    // Opens the path with a single system call, which fails if there is a link in it. Most paths have no links. Old
    // systems and sandboxes refuse this call; then the path is opened part by part.
    static int openWithoutLinks(int from, const QByteArray& path, int flags) {
        open_how how{quint64(flags | O_CLOEXEC), 0, RESOLVE_NO_SYMLINKS};
        return int(syscall(SYS_openat2, from, path.constData(), &how, sizeof(how)));
    }
    static bool isLink(int file) {
        struct stat facts {};
        return fstat(file, &facts) == 0 && S_ISLNK(facts.st_mode);
    }
    // Returns whether the link belongs to another user. Links of root are trusted, and also those of "nobody": in a
    // container that may be root, and on a network disk it may be the owner of all files.
    static bool isOfOthers(int link) {
        constexpr uid_t Root = 0, Nobody = 65534;
        struct stat facts {};
        return fstat(link, &facts) != 0 ||
               (facts.st_uid != geteuid() && facts.st_uid != Root && facts.st_uid != Nobody);
    }
    static QByteArray textOf(int folder, const QByteArray& link) {
        QByteArray text(PATH_MAX, Qt::Uninitialized);
        return text.left(int(qMax<ssize_t>(readlinkat(folder, link.constData(), text.data(), size_t(text.size())), 0)));
    }
    static QByteArray placeOf(int file) { return textOf(-1, "/proc/self/fd/" + QByteArray::number(file)); }
    // Returns whether the target lies outside the link's folder. A target inside counts as harmless, because the link's
    // owner can use this folder, too.
    static bool leadsAway(int folder, int target) {
        const QByteArray place = placeOf(folder);
        return place.isEmpty() || !placeOf(target).startsWith(place + '/');
    }

    int enter(int folder, const QByteArray& name, int flags) {
        constexpr int MostLinks = 40;  // the same limit as in the kernel
        int error = ELOOP;
        while (m_links < MostLinks) {
            const int file = openat(folder, name.constData(), flags | O_NOFOLLOW | O_CLOEXEC);
            if (file >= 0 && ((flags & O_DIRECTORY) || !isLink(file))) return file;
            error = file < 0 ? errno : ELOOP;
            if (error != ELOOP && error != ENOTDIR) return -1;
            m_links++;
            const Descriptor link(file >= 0 ? file : openat(folder, name.constData(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
            // If this isn't a link, another program may have replaced the link just now, so the loop tries again. But
            // it may also be a file where the path needs a folder. Then all tries fail, and errno is ENOTDIR.
            if (isLink(link.number)) return follow(folder, name, link.number, flags);
        }
        errno = error;
        return -1;
    }

    // Opens what the link leads to. Links in /proc may lead to a file that has no path here, such as a deleted one.
    // Only the system can follow those.
    int follow(int folder, const QByteArray& name, int link, int flags) {
        struct statfs disk {};
        const bool isOfSystem = fstatfs(link, &disk) == 0 && disk.f_type == PROC_SUPER_MAGIC;
        const int target =
            isOfSystem ? openat(folder, name.constData(), flags | O_CLOEXEC) : open(folder, textOf(link, ""), flags);
        m_isLedAway = m_isLedAway || (target >= 0 && isOfOthers(link) && leadsAway(folder, target));
        return target;
    }

    int m_links = 0;
    bool m_isLedAway = false;
};

mode_t usualPermissions() {
    static const mode_t permissions = [] {
        const QByteArray status = readSystemFile("/proc/self/status"), name = "\nUmask:";
        const int at = status.indexOf(name);
        const int mask =
            at < 0 ? S_IWGRP | S_IWOTH : status.mid(at + name.size(), 8).trimmed().split('\n')[0].toInt(nullptr, 8);
        return mode_t(0666 & ~mask);
    }();
    return permissions;
}

// Returns whether the folder has a list of permissions for its new files (a default ACL), as folders that people share
// may have.
bool saysWhatFilesGet(const QByteArray& folder) {
    return getxattr(folder.constData(), "system.posix_acl_default", nullptr, 0) > 0;
}

}  // namespace

bool isOfAnotherUser(const QString& path) {
    const QByteArray name = QFile::encodeName(QDir::cleanPath(QFileInfo(path).absoluteFilePath()));
    struct stat facts {};
    return look(name, facts) && isOfAnotherUser(name, facts);
}

int openByOwnLinks(const QString& path, int flags) {
    JudgedWay way;
    const int file = way.open(AT_FDCWD, QFile::encodeName(path), flags);
    struct stat facts {};
    if (!way.isLedAway() || file < 0 || (fstat(file, &facts) == 0 && facts.st_uid != geteuid())) return file;
    close(file);
    errno = EACCES;
    return -1;
}

bool hasSameOwner(const QFile& own, const QString& path) {
    struct stat ours {
    }, theirs{};
    return !look(QFile::encodeName(path), theirs) || (fstat(own.handle(), &ours) == 0 && ours.st_uid == theirs.st_uid);
}

QString ownFileName(const QString& path) {
    const int nameBegin = path.lastIndexOf('/') + 1;
    QString name = path;
    for (int number = 1; number < MostNames; ++number) {
        const QByteArray encoded = QFile::encodeName(name);
        struct stat facts {};
        const bool isOurs = !look(encoded, facts) || (S_ISREG(facts.st_mode) && !isOfAnotherUser(encoded, facts) &&
                                                      access(encoded.constData(), R_OK | W_OK) == 0);
        if (isOurs) break;
        name = path.left(nameBegin) + QString::number(number) + '.' + path.mid(nameBegin);
    }
    return name;
}

QByteArray makeOwnFolder(const QByteArray& wanted) {
    const auto nameOf = [&wanted](int number) { return number ? wanted + '-' + QByteArray::number(number) : wanted; };
    struct stat facts {};
    const auto isOurs = [&facts] {
        return S_ISDIR(facts.st_mode) && facts.st_uid == geteuid() && !(facts.st_mode & ForOthers);
    };
    // All processes of this user must find the same folder, also if its name has a number. So this looks for an
    // existing folder under all names before it creates one.
    for (int number = 0; number < MostNames; ++number)
        if (look(nameOf(number), facts) && isOurs()) return nameOf(number);
    for (int number = 0; number < MostNames; ++number) {
        if (mkdir(nameOf(number).constData(), S_IRWXU) != 0 && errno != EEXIST) break;
        if (!look(nameOf(number), facts) || isOurs()) return nameOf(number);
    }
    return {};
}

// A QFile knows its name only if it is opened by name, but then it follows links. So the file is first opened without
// following links, then by name, and both must be the same file.
bool openDirectly(QFile& file, QIODevice::OpenMode mode, int permissions) {
    const int making = mode & QIODevice::ExistingOnly ? 0 : mode & QIODevice::NewOnly ? O_CREAT | O_EXCL : O_CREAT;
    const int direct = ::open(QFile::encodeName(file.fileName()).constData(),
                              O_RDWR | making | O_CLOEXEC | O_NOFOLLOW | O_NONBLOCK, mode_t(permissions));
    if (direct < 0) return false;
    struct stat meant {};
    struct stat opened {};
    bool isSame = fstat(direct, &meant) == 0 && S_ISREG(meant.st_mode) &&
                  file.open((mode & ~QIODevice::NewOnly) | QIODevice::ExistingOnly);
    isSame =
        isSame && fstat(file.handle(), &opened) == 0 && opened.st_dev == meant.st_dev && opened.st_ino == meant.st_ino;
    close(direct);
    if (!isSame) file.close();
    return isSame;
}

void makePrivate(const QString& file) {
    const QByteArray name = QFile::encodeName(file);
    struct stat facts {};
    if (stat(name.constData(), &facts) == 0 && S_ISREG(facts.st_mode) && (facts.st_mode & ForOthers))
        chmod(name.constData(), facts.st_mode & ~ForOthers);
}
void makePrivate(const QFileDevice& file) {
    struct stat facts {};
    if (fstat(file.handle(), &facts) != 0 || (facts.st_mode & ForOthers)) fchmod(file.handle(), S_IRUSR | S_IWUSR);
}

bool makePrivateFolder(const QString& path) {
    const QByteArray name = QFile::encodeName(path);
    struct stat facts {};
    if (stat(name.constData(), &facts) == 0 && S_ISDIR(facts.st_mode) && (facts.st_mode & ForOthers))
        chmod(name.constData(), facts.st_mode & ~ForOthers);
    return makeMissingFolder(path);
}

bool makeMissingFolder(const QString& path) {
    const QFileInfo folder(QDir::cleanPath(QFileInfo(path).absoluteFilePath()));
    if (folder.isDir()) return true;
    if (folder.isRoot() || !makeMissingFolder(folder.path())) return false;
    return mkdir(QFile::encodeName(folder.filePath()).constData(), S_IRWXU) == 0 || QFileInfo(path).isDir();
}

// If the folder has a list of permissions for new files, only the system knows what they result in. So this creates
// another file for a moment and copies the permissions of that file.
void makeUsual(const QFile& file) {
    const QByteArray folder = folderOf(QFile::encodeName(file.fileName()));
    mode_t permissions = usualPermissions();
    if (saysWhatFilesGet(folder)) {
        const QByteArray name = folder + "/." + QUuid::createUuid().toByteArray(QUuid::Id128);
        const int usual = ::open(name.constData(), O_CREAT | O_EXCL | O_RDONLY | O_CLOEXEC, 0666);
        struct stat facts {};
        if (usual >= 0 && fstat(usual, &facts) == 0) permissions = facts.st_mode & 0777;
        if (usual >= 0) unlink(name.constData());
        if (usual >= 0) close(usual);
    }
    fchmod(file.handle(), permissions);
}

void makeLike(const QFile& file, const QString& replaced) {
    constexpr char List[] = "system.posix_acl_access";  // rights of single users and groups
    const QByteArray name = QFile::encodeName(replaced);
    struct stat ours {
    }, theirs{};
    if (fstat(file.handle(), &ours) != 0 || stat(name.constData(), &theirs) != 0) return;
    bool isLike = ours.st_gid == theirs.st_gid || fchown(file.handle(), uid_t(-1), theirs.st_gid) == 0;
    QByteArray list(int(qMax<ssize_t>(getxattr(name.constData(), List, nullptr, 0), 0)), 0);
    if (list.isEmpty())
        fremovexattr(file.handle(), List);  // the new file's folder may have given rights to single users
    else
        isLike = isLike && getxattr(name.constData(), List, list.data(), size_t(list.size())) == list.size() &&
                 fsetxattr(file.handle(), List, list.constData(), size_t(list.size()), 0) == 0;
    const mode_t mode = theirs.st_mode & 0777, others = mode & S_IRWXO;
    fchmod(file.handle(), isLike ? mode : (mode & S_IRWXU) | others << 3 | others);
}

int usualPermissions(const QString& folder) {
    return saysWhatFilesGet(QFile::encodeName(folder)) ? 0666 : int(usualPermissions());
}
