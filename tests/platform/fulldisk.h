#pragma once
// As long as this object exists, this process can write no file beyond `size` bytes, as on a full disk.
#include <sys/resource.h>

#include <csignal>

class FullDisk {
public:
    static constexpr rlim_t room = 500;  // bytes; lock files must still fit

    explicit FullDisk(rlim_t size = room) {
        getrlimit(RLIMIT_FSIZE, &before);
        const rlimit full{size, before.rlim_max};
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
    void (*handler)(int) = signal(SIGXFSZ, SIG_IGN);  // too long a write fails, instead of ending the process
};
