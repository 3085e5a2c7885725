#include "platform/namelessfile.h"

#include <fcntl.h>
#include <unistd.h>

#include "platform/privacy.h"

// usualPermissions() applies the umask, because older systems don't always do that for a file without a name.
NamelessFile::NamelessFile(const QString& folder)
    : m_file(::open(QFile::encodeName(folder).constData(), O_TMPFILE | O_RDWR | O_CLOEXEC, usualPermissions(folder))) {}

NamelessFile::~NamelessFile() {
    if (m_file >= 0) ::close(m_file);
}

bool NamelessFile::takeName(const QString& path) {
    const QByteArray self = "/proc/self/fd/" + QByteArray::number(m_file), name = QFile::encodeName(path);
    if (::linkat(AT_FDCWD, self.constData(), AT_FDCWD, name.constData(), AT_SYMLINK_FOLLOW) != 0) return false;
    // Programs that watch the folder, such as search indexes, read a new file when it has been closed under its name.
    // So open and close it once.
    const int named = ::open(name.constData(), O_WRONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC);
    if (named >= 0) ::close(named);
    return true;
}
