#include "platform/thread.h"

#include <pthread.h>
#include <unistd.h>

#include <cstring>
#include <string>

constexpr std::size_t longestThreadName = 15;

// Returns at most `limit` bytes of the text and never cuts a character in half.
static std::string cutToBytes(const char* utf8, std::size_t limit) {
    std::size_t length = std::strlen(utf8);
    if (length > limit) {
        length = limit;
        while (length > 0 && (utf8[length] & 0xC0) == 0x80) --length;
    }
    return std::string(utf8, length);
}

void setCurrentThreadName(const char* name) {
    if (name) pthread_setname_np(pthread_self(), cutToBytes(name, longestThreadName).c_str());
}

quint64 currentThreadId() { return static_cast<quint64>(gettid()); }

bool isMainThread() { return gettid() == getpid(); }
