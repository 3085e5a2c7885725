#pragma once
#include <unistd.h>

#include <QtGlobal>
#include <cerrno>

// Closes a file descriptor at the end of the scope, and keeps errno as the failing call has set it.
struct Descriptor {
    explicit Descriptor(int number) : number(number) {}
    ~Descriptor() {
        const int error = errno;
        if (number >= 0) close(number);
        errno = error;
    }
    Q_DISABLE_COPY(Descriptor)
    const int number;
};
