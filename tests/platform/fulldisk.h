#pragma once
// While the object lives, no file of this process can grow beyond a few bytes, as if the disk were full.
#include <sys/resource.h>

#include <csignal>

class FullDisk {
public:
    static constexpr rlim_t room = 500;  // enough for a lock file

    FullDisk() {
        getrlimit(RLIMIT_FSIZE, &before);
        const rlimit full{room, before.rlim_max};
        setrlimit(RLIMIT_FSIZE, &full);
    }
    ~FullDisk() {
        setrlimit(RLIMIT_FSIZE, &before);
        signal(SIGXFSZ, handler);
    }
    FullDisk(const FullDisk&) = delete;
    FullDisk& operator=(const FullDisk&) = delete;

private:
    rlimit before{};
    void (*handler)(int) = signal(SIGXFSZ, SIG_IGN);  // a write then fails instead
};
