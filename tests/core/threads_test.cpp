#include "core/threads.h"

#include <gtest/gtest.h>
#include <pthread.h>

#include <future>
#include <memory>

TEST(Threads, AreNamedAsFarAsTheSystemCan) {
    const auto nameAfter = [](const char* wanted) {
        return std::async(std::launch::async,
                          [wanted] {
                              setCurrentThreadName("before");
                              setCurrentThreadName(wanted);
                              char name[16] = {};
                              pthread_getname_np(pthread_self(), name, sizeof name);
                              return std::string(name);
                          })
            .get();
    };
    EXPECT_EQ(nameAfter("timerthread"), "timerthread");
    EXPECT_EQ(nameAfter(""), "");
    EXPECT_EQ(nameAfter(nullptr), "before");
    EXPECT_EQ(nameAfter(std::string(300, 'x').c_str()), std::string(15, 'x'));
    EXPECT_EQ(nameAfter("fourteen bytesé"), "fourteen bytes");  // the é needs two bytes, and only one is left
}

TEST(Threads, GetTheLocksTheyAskFor) {
    const std::unique_ptr<QReadWriteLock> plain(newReadWriteLockRetry());
    plain->lockForWrite();
    EXPECT_FALSE(plain->tryLockForWrite());
    plain->unlock();

    const std::unique_ptr<QReadWriteLock> recursive(newReadWriteLockRetryRecursive(QReadWriteLock::Recursive));
    recursive->lockForWrite();
    EXPECT_TRUE(recursive->tryLockForWrite());
    recursive->unlock();
    recursive->unlock();
}
