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

// Everyone who has the file open holds it locked. Who can lock it alone is the first, and clears what an
// earlier life of the file may have left; who can do so when leaving is the last, and removes the file.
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

// Those of this process. Many objects live as long as the process does, and are never destroyed.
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
    // All processes of a user pass by the same folders. Once more when somebody left as the last one, and took the file or
    // the folder away meanwhile.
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
    if (flock(file, LOCK_EX | LOCK_NB) == 0 && isStillThere(file)) {  // else the path is that of a later life
        unlink(path.constData());
        rmdir(folder.constData());  // stays while it holds another file
    }
    flock(file, LOCK_UN);  // somebody may have opened it just before
}
