#include "platform/namelessfile.h"

#include <fcntl.h>
#include <unistd.h>

NamelessFile::NamelessFile(const QString& folder)
    : file(::open(QFile::encodeName(folder).constData(), O_TMPFILE | O_RDWR | O_CLOEXEC, 0666)) {}

NamelessFile::~NamelessFile() {
    if (file >= 0) ::close(file);
}

bool NamelessFile::takeName(const QString& path) {
    const QByteArray self = "/proc/self/fd/" + QByteArray::number(file);
    return ::linkat(AT_FDCWD, self.constData(), AT_FDCWD, QFile::encodeName(path).constData(), AT_SYMLINK_FOLLOW) == 0;
}
