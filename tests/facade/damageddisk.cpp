#include "damageddisk.h"

#include <dirent.h>
#include <dlfcn.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <filesystem>

std::atomic<bool> isDiskDamaged{false};
std::atomic<int> newNames{0};
std::atomic<void (*)()> whenDiskIsAsked{nullptr};

static bool isLost(const char* path) { return isDiskDamaged && std::strstr(path, "/damaged"); }
static int refuse() { return errno = EIO, -1; }
static std::filesystem::path pathOf(int folder) {
    return std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(folder));
}

static void giveNewNames(const std::filesystem::path& folder) {
    if (newNames == 0 || folder.filename() != "restless") return;
    const int number = newNames--;
    std::error_code unused;
    for (const std::string name : {"film ", "folder "})
        std::filesystem::rename(folder / (name + std::to_string(number)), folder / (name + std::to_string(number - 1)),
                                unused);
}

#pragma GCC visibility push(default)  // so that Qt's calls come here, too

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

extern "C" DIR* fdopendir(int folder) {
    static const auto open = reinterpret_cast<DIR* (*)(int)>(dlsym(RTLD_NEXT, "fdopendir"));
    const std::string path = isDiskDamaged ? pathOf(folder).string() : std::string();
    const bool isTorn = isLost(path.c_str()) || path.find("/torn") != std::string::npos;
    return isTorn ? refuse(), nullptr : open(folder);
}

extern "C" int closedir(DIR* listing) {
    static const auto close = reinterpret_cast<int (*)(DIR*)>(dlsym(RTLD_NEXT, "closedir"));
    const auto folder = newNames == 0 ? std::filesystem::path() : pathOf(dirfd(listing));
    const int result = close(listing);
    giveNewNames(folder);
    return result;
}

#pragma GCC visibility pop
