/*
 * Defines C library functions inside the test program: a call bound to them looks at the atomic
 * switches first, then goes on to the kernel or fails with errno set. Those that go on use
 * syscall(), because the library's own name would lead back here. The syncfs, sync_file_range and
 * fstatfs given here touch no disk.
 */
#include "failingdisk.h"

#include <fcntl.h>
#include <linux/magic.h>
#include <sys/syscall.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <cerrno>

std::atomic<int> failingSyncs{0}, syncfsCalls{0};
std::atomic<bool> isDiskLocal{false}, isWindowsShare{false}, hasOneNameEach{false}, syncfsFails{false},
    losesNames{false};

// Like the real functions, reports a loss only once: if the library tries again, the call succeeds.
static bool isLost() { return failingSyncs > 0 && failingSyncs-- > 0; }
static int refuse() { return errno = EIO, -1; }

extern "C" int fdatasync(int file) { return isLost() ? refuse() : int(syscall(SYS_fdatasync, file)); }

extern "C" int fsync(int file) { return losesNames ? refuse() : int(syscall(SYS_fsync, file)); }

// Without the wait flag the call succeeds and uses up none of the planned losses.
extern "C" int sync_file_range(int, off64_t, off64_t, unsigned flags) {
    return (flags & SYNC_FILE_RANGE_WAIT_BEFORE) && isLost() ? refuse() : 0;
}

extern "C" int syncfs(int) noexcept {
    ++syncfsCalls;
    return syncfsFails ? refuse() : 0;
}

extern "C" int fstatfs(int, struct statfs* disk) noexcept {
    *disk = {};
    disk->f_bsize = 4096;
    disk->f_type = isWindowsShare ? SMB2_SUPER_MAGIC : isDiskLocal ? EXT4_SUPER_MAGIC : NFS_SUPER_MAGIC;
    return 0;
}

extern "C" int link(const char* from, const char* to) noexcept {
    return hasOneNameEach ? errno = ENOSYS, -1 : int(syscall(SYS_linkat, AT_FDCWD, from, AT_FDCWD, to, 0));
}

extern "C" int renameat2(int from, const char* old, int to, const char* wanted, unsigned flags) noexcept {
    // A plain rename, with flags 0, still works on such a disk.
    if (hasOneNameEach && flags != 0) return errno = EINVAL, -1;
    return int(syscall(SYS_renameat2, from, old, to, wanted, flags));
}
