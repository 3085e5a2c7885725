#include "platform/sharedtext.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>

namespace {
// The file begins with a Place, which tells where in the file the text is. A new text doesn't overwrite the old one,
// and the Place is changed last. So if a writer is killed, the old text is still complete.
struct Place {
    qint64 offset = sizeof(Place);
    qint64 size = 0;
};

class Turn {
public:
    Turn(int file, short kind) : m_file(file), m_isMine(file >= 0 && lock(kind)) {}
    ~Turn() {
        if (m_isMine) lock(F_UNLCK);
    }
    explicit operator bool() const { return m_isMine; }

private:
    bool lock(short kind) const {
        struct flock whole {};
        whole.l_type = kind;
        whole.l_whence = SEEK_SET;
        int result;
        do result = fcntl(m_file, F_OFD_SETLKW, &whole);
        while (result != 0 && errno == EINTR);
        return result == 0;
    }
    const int m_file;
    const bool m_isMine;
};

bool readAt(int file, qint64 offset, void* to, qint64 size) { return pread(file, to, size_t(size), offset) == size; }
bool writeAt(int file, qint64 offset, const void* from, qint64 size) {
    return pwrite(file, from, size_t(size), offset) == size;
}

Place placeIn(int file) {
    Place place;
    return readAt(file, 0, &place, sizeof place) ? place : Place{};
}
}  // namespace

bool SharedText::write(const QString& text) {
    const std::lock_guard lock(m_mutex);
    const Turn turn(m_file.handle(), F_WRLCK);
    if (!turn) return false;
    const QByteArray bytes = text.toUtf8();
    const Place old = placeIn(m_file.handle());
    const bool fitsBefore = qint64(sizeof(Place)) + bytes.size() <= old.offset;
    const Place place{fitsBefore ? qint64(sizeof(Place)) : old.offset + old.size, bytes.size()};
    return writeAt(m_file.handle(), place.offset, bytes.constData(), place.size) &&
           writeAt(m_file.handle(), 0, &place, sizeof place);
}

bool SharedText::read(QString& text) const {
    const std::lock_guard lock(m_mutex);
    const Turn turn(m_file.handle(), F_RDLCK);
    if (!turn) return false;
    const Place place = placeIn(m_file.handle());
    QByteArray bytes(int(place.size), Qt::Uninitialized);
    if (!readAt(m_file.handle(), place.offset, bytes.data(), place.size)) return false;
    text = QString::fromUtf8(bytes);
    return true;
}
