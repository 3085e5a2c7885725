// Tells the thread sanitizer what Qt's locks and threads do. Qt itself isn't built with the sanitizer, so the sanitizer
// doesn't see Qt's mutexes. Without this file it would report races on all data that they guard.
//
// Only linked into programs that are built with the thread sanitizer. Code outside Qt then calls the functions here
// instead of Qt's. Each calls Qt's own function and tells the sanitizer what that does.
#include <dlfcn.h>
#include <pthread.h>
#include <sanitizer/tsan_interface.h>
#include <time.h>

#include <QCoreApplication>
#include <QDeadlineTimer>
#include <QEvent>
#include <QMutex>
#include <QReadWriteLock>
#include <QSemaphore>
#include <QSocketNotifier>
#include <QThread>
#include <QThreadPool>
#include <QWaitCondition>

namespace {
template <class Function>
Function original(const char* symbol) {
    return reinterpret_cast<Function>(dlsym(RTLD_NEXT, symbol));
}
#define ORIGINAL(result, symbol, ...) static const auto qt = original<result (*)(__VA_ARGS__)>(symbol)

// These functions tell the sanitizer when a QMutex is locked. So it also reports if threads lock two mutexes in
// different orders.
unsigned kindOf(const QMutex* mutex) { return mutex->isRecursive() ? __tsan_mutex_write_reentrant : 0; }

void beforeLock(QMutex* mutex, unsigned flags = 0) { __tsan_mutex_pre_lock(mutex, kindOf(mutex) | flags); }
void afterLock(QMutex* mutex, unsigned flags = 0) { __tsan_mutex_post_lock(mutex, kindOf(mutex) | flags, 1); }
void beforeUnlock(QMutex* mutex) { __tsan_mutex_pre_unlock(mutex, 0); }
void afterUnlock(QMutex* mutex) { __tsan_mutex_post_unlock(mutex, 0); }

bool acquiredIf(bool locked, void* what) {
    if (locked) __tsan_acquire(what);
    return locked;
}
}  // namespace

void QMutex::lock() noexcept {
    ORIGINAL(void, "_ZN6QMutex4lockEv", QMutex*);
    beforeLock(this);
    qt(this);
    afterLock(this);
}

bool QMutex::tryLock(int timeout) noexcept {
    ORIGINAL(bool, "_ZN6QMutex7tryLockEi", QMutex*, int);
    beforeLock(this, __tsan_mutex_try_lock);
    const bool locked = qt(this, timeout);
    afterLock(this, __tsan_mutex_try_lock | (locked ? 0 : __tsan_mutex_try_lock_failed));
    return locked;
}

void QMutex::unlock() noexcept {
    ORIGINAL(void, "_ZN6QMutex6unlockEv", QMutex*);
    beforeUnlock(this);
    qt(this);
    afterUnlock(this);
}

QMutex::~QMutex() {
    ORIGINAL(void, "_ZN6QMutexD1Ev", QMutex*);
    __tsan_mutex_destroy(this, 0);
    qt(this);
}

void QReadWriteLock::lockForRead() {
    ORIGINAL(void, "_ZN14QReadWriteLock11lockForReadEv", QReadWriteLock*);
    qt(this);
    __tsan_acquire(this);
}
void QReadWriteLock::lockForWrite() {
    ORIGINAL(void, "_ZN14QReadWriteLock12lockForWriteEv", QReadWriteLock*);
    qt(this);
    __tsan_acquire(this);
}
bool QReadWriteLock::tryLockForRead() { return tryLockForRead(0); }
bool QReadWriteLock::tryLockForWrite() { return tryLockForWrite(0); }
bool QReadWriteLock::tryLockForRead(int timeout) {
    ORIGINAL(bool, "_ZN14QReadWriteLock14tryLockForReadEi", QReadWriteLock*, int);
    return acquiredIf(qt(this, timeout), this);
}
bool QReadWriteLock::tryLockForWrite(int timeout) {
    ORIGINAL(bool, "_ZN14QReadWriteLock15tryLockForWriteEi", QReadWriteLock*, int);
    return acquiredIf(qt(this, timeout), this);
}
void QReadWriteLock::unlock() {
    ORIGINAL(void, "_ZN14QReadWriteLock6unlockEv", QReadWriteLock*);
    __tsan_release(this);
    qt(this);
}

bool QWaitCondition::wait(QMutex* mutex, QDeadlineTimer deadline) {
    ORIGINAL(bool, "_ZN14QWaitCondition4waitEP6QMutex14QDeadlineTimer", QWaitCondition*, QMutex*, QDeadlineTimer);
    beforeUnlock(mutex);
    afterUnlock(mutex);
    const bool woken = qt(this, mutex, deadline);
    beforeLock(mutex);
    afterLock(mutex);
    return woken;
}
bool QWaitCondition::wait(QMutex* mutex, unsigned long time) {
    return wait(mutex, time == ULONG_MAX ? QDeadlineTimer(QDeadlineTimer::Forever) : QDeadlineTimer(time));
}
bool QWaitCondition::wait(QReadWriteLock* lock, QDeadlineTimer deadline) {
    ORIGINAL(bool, "_ZN14QWaitCondition4waitEP14QReadWriteLock14QDeadlineTimer", QWaitCondition*, QReadWriteLock*,
             QDeadlineTimer);
    __tsan_release(lock);
    const bool woken = qt(this, lock, deadline);
    __tsan_acquire(lock);
    return woken;
}
bool QWaitCondition::wait(QReadWriteLock* lock, unsigned long time) {
    return wait(lock, time == ULONG_MAX ? QDeadlineTimer(QDeadlineTimer::Forever) : QDeadlineTimer(time));
}

void QSemaphore::acquire(int n) {
    ORIGINAL(void, "_ZN10QSemaphore7acquireEi", QSemaphore*, int);
    qt(this, n);
    __tsan_acquire(this);
}
bool QSemaphore::tryAcquire(int n) { return tryAcquire(n, 0); }
bool QSemaphore::tryAcquire(int n, int timeout) {
    ORIGINAL(bool, "_ZN10QSemaphore10tryAcquireEii", QSemaphore*, int, int);
    return acquiredIf(qt(this, n, timeout), this);
}
void QSemaphore::release(int n) {
    ORIGINAL(void, "_ZN10QSemaphore7releaseEi", QSemaphore*, int);
    __tsan_release(this);
    qt(this, n);
}

// Tells the sanitizer: after wait(), a thread sees everything that the ended thread has done.
void QThread::start(Priority priority) {
    ORIGINAL(void, "_ZN7QThread5startENS_8PriorityE", QThread*, Priority);
    connect(
        this, &QThread::finished, this, [this] { __tsan_release(this); },
        static_cast<Qt::ConnectionType>(Qt::DirectConnection));
    qt(this, priority);
}
bool QThread::wait(QDeadlineTimer deadline) {
    ORIGINAL(bool, "_ZN7QThread4waitE14QDeadlineTimer", QThread*, QDeadlineTimer);
    return acquiredIf(qt(this, deadline), this);
}
bool QThread::wait(unsigned long time) {
    return wait(time == ULONG_MAX ? QDeadlineTimer(QDeadlineTimer::Forever) : QDeadlineTimer(time));
}

// Tells the sanitizer: a job sees everything that the thread which has started it had done. After waitForDone(), a
// thread sees everything that the pool's jobs have done.
void QThreadPool::start(QRunnable* job, int priority) {
    ORIGINAL(void, "_ZN11QThreadPool5startEP9QRunnablei", QThreadPool*, QRunnable*, int);
    struct Seen : QRunnable {
        Seen(QThreadPool* pool, QRunnable* job) : pool(pool), job(job) {}
        void run() override {
            __tsan_acquire(this);
            const bool isOurs = job->autoDelete();
            job->run();
            if (isOurs) delete job;
            __tsan_release(pool);
        }
        QThreadPool* const pool;
        QRunnable* const job;
    };
    auto* const seen = new Seen(this, job);
    __tsan_release(seen);
    qt(this, seen, priority);
}
bool QThreadPool::waitForDone(int timeout) {
    ORIGINAL(bool, "_ZN11QThreadPool11waitForDoneEi", QThreadPool*, int);
    return acquiredIf(qt(this, timeout), this);
}

// Qt's own operator releases the old text inside Qt, where the sanitizer doesn't see how Qt counts a text's users. It
// would report a race with a thread that used the same text before. Here the destructor of `copy` releases the text.
QString& QString::operator=(const QString& other) noexcept {
    QString copy(other);
    swap(copy);
    return *this;
}

// Qt counts the users of a list. A thread that is the only user left changes the list in place. This is safe, because
// the others have read the list before they decreased the count. But Qt's headers read the count without memory order
// (relaxed), so the sanitizer would report a race. Here all such reads of 32-bit numbers get the order "acquire", also
// those outside Qt, such as the log's.
extern "C"
    __attribute__((visibility("default")))  // so that cloudcore's shared library calls this one, too
    int
    __tsan_atomic32_load(const volatile int* number, int order) {
    static const auto load = original<int (*)(const volatile int*, int)>("__tsan_atomic32_load");
    return load(number, order == __ATOMIC_RELAXED ? __ATOMIC_ACQUIRE : order);
}

// Tells the sanitizer: the thread that receives an event sees everything that the sender did before postEvent().
void QCoreApplication::postEvent(QObject* receiver, QEvent* event, int priority) {
    ORIGINAL(void, "_ZN16QCoreApplication9postEventEP7QObjectP6QEventi", QObject*, QEvent*, int);
    __tsan_release(receiver);
    qt(receiver, event, priority);
}
bool QObject::event(QEvent* event) {
    ORIGINAL(bool, "_ZN7QObject5eventEP6QEvent", QObject*, QEvent*);
    __tsan_acquire(this);
    return qt(this, event);
}

// std::timed_mutex waits with pthread_mutex_clocklock(). The compiler's sanitizer doesn't know this function and would
// report races. So this calls pthread_mutex_timedlock() instead, which the sanitizer knows.
extern "C"
    __attribute__((visibility("default")))  // so that cloudcore's shared library calls this one, too
    int
    pthread_mutex_clocklock(pthread_mutex_t* mutex, clockid_t clock, const timespec* end) {
    constexpr long second = 1'000'000'000;
    timespec now, limit;
    clock_gettime(clock, &now);
    clock_gettime(CLOCK_REALTIME, &limit);
    limit.tv_sec += end->tv_sec - now.tv_sec;
    limit.tv_nsec += end->tv_nsec - now.tv_nsec;
    if (limit.tv_nsec < 0) --limit.tv_sec, limit.tv_nsec += second;
    if (limit.tv_nsec >= second) ++limit.tv_sec, limit.tv_nsec -= second;
    return pthread_mutex_timedlock(mutex, &limit);
}

// Lets the sanitizer see when Qt closes a file. Otherwise it would take the next file with the same descriptor for the
// same file.
extern "C" int __interceptor_close(int file);
extern "C" __attribute__((visibility("default"))) int close(int file) { return __interceptor_close(file); }

// Races that the sanitizer must not report. They aren't real, but it can't see what prevents them:
// - mutexes inside Qt, for the end of a thread, the lists of posted events and the look-up of host names;
// - Qt's counts of the users of a text or a proxy;
// - the C library's lock for the time zone, which each look at the local time needs;
// - how threads wait for each other when Qt scales a picture;
// - the answers of the stand-in service. When one has arrived, the service's thread no longer uses the test's variables.
// With "called_from_lib" the sanitizer ignores memory that Qt itself allocates, moves and frees. Qt uses such memory to
// pass signals between threads.
//
// "thread" names a test that may leave a thread which nothing joins: a job of a ThreadPool ends the process there, and
// the pool can't join the thread of this job.
extern "C" __attribute__((visibility("default")))  // otherwise the sanitizer doesn't find it
const char*
__tsan_default_suppressions() {
    return "race:QtPrivate::RefCount::deref\n"
           "race:QWeakPointer<QObject>::~QWeakPointer\n"
           "race:QWaitCondition::~QWaitCondition\n"
           "race:QWaitCondition::QWaitCondition\n"
           "race:QArrayData::allocate\n"
           "race:QNetworkProxy::operator=\n"
           "race:QListData::realloc_grow\n"
           "race:QFileInfo::~QFileInfo\n"
           "race:QThreadPoolPrivate::\n"
           "race:QRunnable::create\n"
           "race:libQt5Gui.so\n"
           "race:QEventDispatcherUNIX::\n"
           "race:tzset_internal\n"
           "race:cloudservice::Exchange::serve\n"
           "called_from_lib:libQt5Core.so\n"
           "thread:ProcessEndTest_AJobMayEndTheProcess_Test\n";
}

// Qt's sockets add these two types to Qt's table of types, on any thread. The sanitizer doesn't see the lock of this
// table and would report a race. So the types are added here, before another thread starts.
[[maybe_unused]] static const int socketTypes[] = {qRegisterMetaType<QSocketDescriptor>(),
                                                   qRegisterMetaType<QSocketNotifier::Type>()};

// Makes Qt use its own event loop. GLib's event loop has locks that the sanitizer doesn't see.
[[maybe_unused]] static const bool withoutGlib = qputenv("QT_NO_GLIB", "1");
