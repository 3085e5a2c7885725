#include "damageddisk.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>

std::atomic<bool> isDiskDamaged{false};
std::atomic<void (*)()> whenDiskIsAsked{nullptr};

static bool isLost(const char* path) { return isDiskDamaged && std::strstr(path, "/damaged"); }
static int refuse() { return errno = EIO, -1; }

#pragma GCC visibility push(default)  // Qt asks the system, too

extern "C" int stat(const char* path, struct stat* facts) noexcept {
    return isLost(path) ? refuse() : fstatat(AT_FDCWD, path, facts, 0);
}

extern "C" int lstat(const char* path, struct stat* facts) noexcept {
    return isLost(path) ? refuse() : fstatat(AT_FDCWD, path, facts, AT_SYMLINK_NOFOLLOW);
}

extern "C" int statx(int folder, const char* path, int flags, unsigned mask, struct statx* facts) noexcept {
    return isLost(path) ? refuse() : int(syscall(SYS_statx, folder, path, flags, mask, facts));
}

extern "C" int access(const char* path, int mode) noexcept {
    if (const auto meanwhile = whenDiskIsAsked.load(); meanwhile && std::strstr(path, "/slow")) meanwhile();
    return isLost(path) ? refuse() : int(syscall(SYS_faccessat, AT_FDCWD, path, mode));
}

extern "C" DIR* opendir(const char* path) {
    if (isLost(path) || (isDiskDamaged && std::strstr(path, "/torn"))) return refuse(), nullptr;
    const int folder = open(path, O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    return folder < 0 ? nullptr : fdopendir(folder);
}

#pragma GCC visibility pop
