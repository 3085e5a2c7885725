#pragma once
// Plays another program that works on a file and has locked it.
#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <QFile>
#include <iostream>

#include "peer.h"
#include "platform/fileattributes.h"
#include "tests/base/testkit.h"

PEER(WorksOnAFile) {
    const int file = open(QFile::encodeName(peerArgument()).constData(), O_RDWR);
    ASSERT_EQ(flock(file, LOCK_EX), 0);
    std::cout << "locked" << std::endl;
    pause();
}

// Returns whether the library has noticed the lock. That can take 100 ms, because it reuses its list of locks.
inline bool isLockKnown(const QString& path) {
    return !lockedByOthers({path}, std::chrono::milliseconds(100)).isEmpty();
}

struct LockedFile : Peer {
    explicit LockedFile(const QString& path) : Peer("WorksOnAFile", path) {
        EXPECT_TRUE(waitForOutput("locked"));
        EXPECT_TRUE(eventually([&] { return isLockKnown(path); }));
    }
};
