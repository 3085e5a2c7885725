#include "platform/sharedfile.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <QCryptographicHash>
#include <QStandardPaths>
#include <cerrno>
#include <cstdlib>
#include <mutex>
#include <set>

#include "platform/privacy.h"

namespace {
QByteArray hashed(const QByteArray& text) { return QCryptographicHash::hash(text, QCryptographicHash::Sha256).toHex(); }

QByteArray folderOfThisUser() {
    const QString configuration = QStandardPaths::writableLocation(QStandardPaths::GenericConfigLocation);
    return "/dev/shm/cloudcore-" + QByteArray::number(geteuid()) + '-' + hashed(configuration.toUtf8()).left(16);
}

QByteArray asFileName(const QString& name) {
    constexpr int longestName = 150;
    const QByteArray encoded = name.toUtf8().toPercentEncoding();
    return encoded.size() <= longestName ? encoded : hashed(encoded);
}

// Locks the file as one of its users. All of them hold a shared lock while they have the file open. If a process can
// lock it exclusively when joining, it is the first, and empties the file: a killed process may have left something in
// it. If it can do so when leaving, it is the last, and removes the file.
bool join(int file) {
    const bool isFirst = flock(file, LOCK_EX | LOCK_NB) == 0;
    if (isFirst && ftruncate(file, 0) != 0) return false;
    while (flock(file, LOCK_SH) != 0)
        if (errno != EINTR) return false;
    return true;
}

bool isStillThere(int file) {
    struct stat facts {};
    return fstat(file, &facts) == 0 && facts.st_nlink > 0;
}
}  // namespace

// All open SharedFiles of this process. Many of them are never destroyed, so leave() is called for them when the
// process exits.
class SharedFile::Open {
public:
    static Open& files() {
        static auto& only = *new Open;
        return only;
    }
    void add(const SharedFile* file) {
        const std::lock_guard lock(m_mutex);
        m_files.insert(file);
    }
    void remove(const SharedFile* file) {
        const std::lock_guard lock(m_mutex);
        m_files.erase(file);
    }

private:
    Open() {
        std::atexit([] {
            const std::lock_guard lock(files().m_mutex);
            for (const SharedFile* file : files().m_files) file->leave();
        });
    }
    std::mutex m_mutex;
    std::set<const SharedFile*> m_files;
};

SharedFile::SharedFile(const QString& kind, const QString& name) {
    // makeOwnFolder() returns the same folder in all processes of a user. If another process is just removing the file
    // or the folder, the loop tries again.
    while (!(folder = makeOwnFolder(folderOfThisUser())).isEmpty()) {
        path = folder + '/' + kind.toUtf8() + '-' + asFileName(name);
        const int opened = open(path.constData(), O_RDWR | O_CREAT | O_CLOEXEC | O_NOFOLLOW, S_IRUSR | S_IWUSR);
        if (opened < 0 && errno == ENOENT) continue;
        if (opened < 0) return;
        const bool hasJoined = join(opened);
        if (hasJoined && isStillThere(opened)) {
            file = opened;
            Open::files().add(this);
            return;
        }
        close(opened);
        if (!hasJoined) return;
    }
}

SharedFile::~SharedFile() {
    if (file < 0) return;
    Open::files().remove(this);
    leave();
    close(file);
}

void SharedFile::leave() const {
    // Removes the file, unless another process has it open: then the first lock fails. If the file is already gone, its
    // path may belong to a newer one, which must stay.
    if (flock(file, LOCK_EX | LOCK_NB) == 0 && isStillThere(file)) {
        unlink(path.constData());
        rmdir(folder.constData());  // fails while the folder has other files
    }
    flock(file, LOCK_UN);  // another process may have opened the file just before, and waits for the lock
}
