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

// Every SharedFile holds a shared lock on its file. So an exclusive lock succeeds only if nobody else has the file
// open. Then join() empties the file, because a killed process may have left something in it.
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
    while (!(m_folder = makeOwnFolder(folderOfThisUser())).isEmpty()) {
        m_path = m_folder + '/' + kind.toUtf8() + '-' + asFileName(name);
        const int opened = open(m_path.constData(), O_RDWR | O_CREAT | O_CLOEXEC | O_NOFOLLOW, S_IRUSR | S_IWUSR);
        if (opened < 0 && errno == ENOENT) continue;
        if (opened < 0) return;
        const bool hasJoined = join(opened);
        if (hasJoined && isStillThere(opened)) {
            m_file = opened;
            Open::files().add(this);
            return;
        }
        close(opened);
        if (!hasJoined) return;
    }
}

SharedFile::~SharedFile() {
    if (m_file < 0) return;
    Open::files().remove(this);
    leave();
    close(m_file);
}

void SharedFile::leave() const {
    // Removes the file if nobody else has it open: only then can it be locked exclusively. If another process has
    // removed it already, its path may lead to a newer file, which must stay.
    if (flock(m_file, LOCK_EX | LOCK_NB) == 0 && isStillThere(m_file)) {
        unlink(m_path.constData());
        rmdir(m_folder.constData());  // succeeds only if the folder is empty
    }
    flock(m_file, LOCK_UN);  // another process may just have opened the file, and wait in join()
}
