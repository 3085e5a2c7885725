#pragma once
// As long as this object exists, this process can write no file beyond `size` bytes, as on a full disk.
#include <sys/resource.h>

#include <csignal>

class FullDisk {
public:
    static constexpr rlim_t room = 500;  // bytes; lock files must still fit

    explicit FullDisk(rlim_t size = room) {
        getrlimit(RLIMIT_FSIZE, &m_before);
        const rlimit full{size, m_before.rlim_max};
        setrlimit(RLIMIT_FSIZE, &full);
    }
    ~FullDisk() {
        setrlimit(RLIMIT_FSIZE, &m_before);
        signal(SIGXFSZ, m_handler);
    }
    FullDisk(const FullDisk&) = delete;
    FullDisk& operator=(const FullDisk&) = delete;

private:
    rlimit m_before{};
    void (*m_handler)(int) = signal(SIGXFSZ, SIG_IGN);  // too long a write fails, instead of ending the process
};
