/*
 * Reads a folder entry by entry, sorts out what is neither file nor folder, and answers questions
 * about single paths from the error that a failed stat leaves in errno. Listing and path checks
 * share one idea of which errors mean that nothing is there.
 */
#include "platform/directory.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <QFile>
#include <cerrno>
#include <memory>

#include "platform/privacy.h"

namespace {
enum class Kind { File, Folder, Other };

// ENOTDIR comes when a parent in the path is a file: nothing can lie at "a.txt/b" then.
bool isNothing(int error) { return error == ENOENT || error == ENOTDIR; }

Kind kindOf(int folder, const dirent& entry, Links links) {
    switch (entry.d_type) {
        case DT_REG: return Kind::File;
        case DT_DIR: return Kind::Folder;
        case DT_UNKNOWN: break;  // some file systems don't tell the type here; fstatat() does
        case DT_LNK:
            if (links == Links::LeftOut) return Kind::Other;
            break;
        default: return Kind::Other;
    }
    struct stat facts {};
    const int flags = links == Links::LeftOut ? AT_SYMLINK_NOFOLLOW : 0;
    if (fstatat(folder, entry.d_name, &facts, flags) != 0) {
        // With followed links, ELOOP means a link that leads back to itself.
        const bool leadsNowhere = errno == ELOOP;
        return leadsNowhere || isNothing(errno) ? Kind::Other : Kind::File;
    }
    return S_ISREG(facts.st_mode) ? Kind::File : S_ISDIR(facts.st_mode) ? Kind::Folder : Kind::Other;
}

bool isDots(const char* name) { return !qstrcmp(name, ".") || !qstrcmp(name, ".."); }
}  // namespace

QString decodedName(const char* name) {
    // Behind a slash, the mark no longer begins the text, so the decoder keeps it; mid(1) then
    // drops the slash.
    const bool hasMark = qstrncmp(name, "\xEF\xBB\xBF", 3) == 0;
    return hasMark ? QFile::decodeName(QByteArray("/") + name).mid(1) : QFile::decodeName(name);
}

bool listDirectory(const QString& path, std::vector<DirectoryEntry>& entries, Links links) {
    entries.clear();
    const int opened = openByOwnLinks(path, O_RDONLY | O_DIRECTORY);
    if (opened < 0) return false;
    const std::unique_ptr<DIR, int (*)(DIR*)> folder(fdopendir(opened), closedir);
    if (!folder) {
        // Only a successful fdopendir() takes over the descriptor.
        close(opened);
        return false;
    }
    while (true) {
        // readdir() returns null both at the end and on failure, and kindOf() may have left an old
        // error in errno.
        errno = 0;
        const dirent* entry = readdir(folder.get());
        if (!entry) return errno == 0;
        if (isDots(entry->d_name)) continue;
        const Kind kind = kindOf(dirfd(folder.get()), *entry, links);
        if (kind != Kind::Other) entries.push_back({decodedName(entry->d_name), kind == Kind::Folder, entry->d_ino});
    }
}

bool isGone(const QString& path) {
    struct stat facts {};
    // lstat() doesn't follow links, so a link that leads nowhere isn't gone.
    return lstat(QFile::encodeName(path).constData(), &facts) != 0 && isNothing(errno);
}

bool isDamaged(const QString& path) {
    struct stat facts {};
    if (stat(QFile::encodeName(path).constData(), &facts) == 0 || isNothing(errno)) return false;
    // These errors concern permissions or the path itself; others, such as EIO, count as damage.
    return errno != EACCES && errno != EPERM && errno != ELOOP && errno != ENAMETOOLONG;
}

bool isTooLong(const QString& path) {
    struct stat facts {};
    return stat(QFile::encodeName(path).constData(), &facts) != 0 && errno == ENAMETOOLONG;
}
