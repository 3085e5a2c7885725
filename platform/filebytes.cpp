#include "platform/filebytes.h"

#include <fcntl.h>
#include <linux/magic.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/uio.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <QFile>
#include <QFileInfo>
#include <algorithm>
#include <cerrno>

#include "platform/privacy.h"

namespace {
constexpr int maxPieces = 64;
}

qint64 readFileAt(int file, char* data, qint64 size, qint64 offset) {
    qint64 done = 0;
    while (done < size) {
        const ssize_t count = ::pread(file, data + done, size_t(size - done), offset + done);
        if (count == 0) break;
        if (count < 0 && errno == EINTR) continue;
        if (count < 0) return -1;
        done += count;
    }
    return done;
}

bool readFile(const QString& path, char* data, qint64 size) {
    constexpr int mode = O_RDONLY | O_CLOEXEC | O_NOCTTY;
    int file = openByOwnLinks(path, mode | O_NONBLOCK);
    // EWOULDBLOCK: another program, such as a file server, has a lease on the file. The system has just asked it to
    // give the lease back. The second call waits for that.
    if (file < 0 && errno == EWOULDBLOCK && QFileInfo(path).isFile()) file = openByOwnLinks(path, mode);
    if (file < 0) return false;
    struct stat facts;
    const bool isRead = ::fstat(file, &facts) == 0 && S_ISREG(facts.st_mode) && readFileAt(file, data, size, 0) == size;
    ::close(file);
    return isRead;
}

bool writeFileAt(int file, const FileBytes* pieces, int count, qint64 offset) {
    iovec waiting[maxPieces];
    while (count > 0) {
        const int batch = std::min(count, maxPieces);
        for (int i = 0; i < batch; ++i) waiting[i] = {const_cast<char*>(pieces[i].data), size_t(pieces[i].size)};
        iovec* next = waiting;
        iovec* const end = waiting + batch;
        while (next != end) {
            ssize_t written = ::pwritev(file, next, int(end - next), offset);
            if (written < 0 && errno == EINTR) continue;
            if (written < 0) return false;
            if (written == 0 && next->iov_len > 0) {
                errno = ENOSPC;
                return false;
            }
            offset += written;
            while (next != end && size_t(written) >= next->iov_len) written -= ssize_t((next++)->iov_len);
            if (next == end) break;
            next->iov_base = static_cast<char*>(next->iov_base) + written;
            next->iov_len -= size_t(written);
        }
        pieces += batch;
        count -= batch;
    }
    return true;
}

bool reserveFileSpace(int file, qint64 offset, qint64 size) {
    if (size <= 0 || ::fallocate(file, FALLOC_FL_KEEP_SIZE, offset, size) == 0) return true;
    // Only these three errors mean that there is no room. After others, the file system just can't reserve space, and
    // writing may still succeed.
    return errno != ENOSPC && errno != EDQUOT && errno != EFBIG;
}

bool takesLength(int file, qint64 size) {
    constexpr qint64 TakenEverywhere = 1 << 30;
    rlimit allowed;
    if (getrlimit(RLIMIT_FSIZE, &allowed) == 0 && rlim_t(size) > allowed.rlim_cur) return false;
    if (size <= TakenEverywhere) return true;
    const off_t position = ::lseek(file, 0, SEEK_CUR);
    const bool isPlace = ::lseek(file, size, SEEK_SET) == size;
    ::lseek(file, position, SEEK_SET);
    return isPlace;
}

bool keepsOldBytes(int file) {
    struct statfs disk;
    return ::fstatfs(file, &disk) == 0 && disk.f_type == BTRFS_SUPER_MAGIC;
}

bool takesMappedWrites(int file) {
    // If the disk's blocks are smaller than a page of memory, the disk may have room for only a part of the page. A
    // write to the rest would end the process.
    constexpr int PageBytes = 4096;
    struct statfs disk;
    if (keepsOldBytes(file) || (::fstatfs(file, &disk) == 0 && disk.f_bsize < PageBytes)) return false;
    void* const mapped = ::mmap(nullptr, PageBytes, PROT_READ | PROT_WRITE, MAP_SHARED, file, 0);
    return mapped != MAP_FAILED && ::munmap(mapped, PageBytes) == 0;
}
