#include "platform/namedevent.h"

#include <fcntl.h>
#include <linux/futex.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <QDeadlineTimer>
#include <QFile>
#include <cerrno>
#include <climits>
#include <ctime>

#include "platform/sharedmemory.h"

namespace {
constexpr quint32 isSet = 1;
constexpr quint32 oneChange = 2;
using Word = std::atomic<quint32>;
static_assert(Word::is_always_lock_free && sizeof(Word) == sizeof(quint32), "shared between processes");

void wake(Word* word, int waiters) {
    syscall(SYS_futex, word, FUTEX_WAKE, waiters, nullptr, nullptr, 0);
}

// Sleeps while the word has this value. False when the system refuses to wait at all.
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
}  // namespace

NamedEvent::NamedEvent(const QString& name) {
    const QString path = sharedMemoryPath("event", name);
    if (path.isEmpty()) return;
    file = open(QFile::encodeName(path).constData(), O_RDWR | O_CREAT | O_CLOEXEC | O_NOFOLLOW,
                S_IRUSR | S_IWUSR);
    if (file < 0) return;

    // Everyone who has the event open holds the file locked. Who can lock it alone is the first, and clears
    // what an earlier life of the event left behind.
    const bool first = flock(file, LOCK_EX | LOCK_NB) == 0;
    if (ftruncate(file, sizeof(Word)) != 0) return;
    void* memory = mmap(nullptr, sizeof(Word), PROT_READ | PROT_WRITE, MAP_SHARED, file, 0);
    if (memory == MAP_FAILED) return;
    state = static_cast<Word*>(memory);
    if (first) state->store(0);
    flock(file, LOCK_SH);
}

NamedEvent::~NamedEvent() {
    if (state) munmap(state, sizeof(Word));
    if (file >= 0) close(file);
}

bool NamedEvent::set() {
    if (!state) return false;
    state->fetch_or(isSet);
    wake(state, 1);
    return true;
}

void NamedEvent::interrupt() {
    interrupted = true;
    if (!state) return;
    state->fetch_add(oneChange);  // whoever looked at the flag just before can't fall asleep any more
    wake(state, INT_MAX);
}

NamedEvent::Wait NamedEvent::wait(int timeoutMs) {
    if (!state) return Wait::Broken;
    const QDeadlineTimer deadline(timeoutMs);
    while (true) {
        quint32 seen = state->load();
        if (interrupted) {
            wake(state, 1);  // a signal may have woken this waiter in place of one that still wants it
            return Wait::Interrupted;
        }
        if (seen & isSet) {
            if (state->compare_exchange_strong(seen, seen & ~isSet)) return Wait::Signalled;
            continue;
        }
        if (deadline.hasExpired()) return Wait::TimedOut;
        if (!sleepWhile(state, seen, deadline)) return Wait::Broken;
    }
}
