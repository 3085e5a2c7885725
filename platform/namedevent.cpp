#include "platform/namedevent.h"

#include <fcntl.h>
#include <linux/futex.h>
#include <sys/mman.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <QDeadlineTimer>
#include <cerrno>
#include <climits>
#include <ctime>

namespace {
constexpr quint32 isSet = 1;
constexpr quint32 oneChange = 2;
using Word = std::atomic<quint32>;
static_assert(Word::is_always_lock_free && sizeof(Word) == sizeof(quint32), "shared between processes");

void wake(Word* word, int waiters) { syscall(SYS_futex, word, FUTEX_WAKE, waiters, nullptr, nullptr, 0); }

// Sleeps while `*word` equals `value`, at most until the deadline. Returns false if the system refuses to wait.
bool sleepWhile(Word* word, quint32 value, const QDeadlineTimer& deadline) {
    timespec left{};
    if (!deadline.isForever()) {
        const qint64 nanoseconds = deadline.remainingTimeNSecs();
        left = {time_t(nanoseconds / 1000000000), long(nanoseconds % 1000000000)};
    }
    const timespec* limit = deadline.isForever() ? nullptr : &left;
    if (syscall(SYS_futex, word, FUTEX_WAIT, value, limit, nullptr, 0) == 0) return true;
    return errno == EAGAIN || errno == EINTR || errno == ETIMEDOUT;
}

// Gives the file its length and reserves memory for it. Otherwise the first access would end the process if the shared
// memory is full.
bool reserve(int file) {
    int error;
    do error = posix_fallocate(file, 0, sizeof(Word));
    while (error == EINTR);
    return error == 0;
}
}  // namespace

NamedEvent::NamedEvent(const QString& name) : m_file("event", name) {
    if (m_file.handle() < 0 || !reserve(m_file.handle())) return;
    void* memory = mmap(nullptr, sizeof(Word), PROT_READ | PROT_WRITE, MAP_SHARED, m_file.handle(), 0);
    if (memory != MAP_FAILED) m_state = static_cast<Word*>(memory);
}

NamedEvent::~NamedEvent() {
    if (m_state) munmap(m_state, sizeof(Word));
}

bool NamedEvent::set() {
    if (!m_state) return false;
    m_state->fetch_or(isSet);
    wake(m_state, 1);
    return true;
}

void NamedEvent::interrupt() {
    m_interrupted = true;
    if (!m_state) return;
    m_state->fetch_add(oneChange);  // else a thread that has just read m_interrupted as false would still fall asleep
    wake(m_state, INT_MAX);
}

NamedEvent::Wait NamedEvent::wait(int timeoutMs) {
    if (!m_state) return Wait::Broken;
    const QDeadlineTimer deadline(timeoutMs);
    while (true) {
        quint32 seen = m_state->load();
        if (m_interrupted) {
            wake(m_state, 1);  // set() may have woken only this thread, so another one has to receive the event
            return Wait::Interrupted;
        }
        if (seen & isSet) {
            if (m_state->compare_exchange_strong(seen, seen & ~isSet)) return Wait::Signalled;
            continue;
        }
        if (deadline.hasExpired()) return Wait::TimedOut;
        if (!sleepWhile(m_state, seen, deadline)) return Wait::Broken;
    }
}
