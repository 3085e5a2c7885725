#pragma once
// The bytes of one file, in order, for one or two threads that work on them at the same time.
//
// A thread of its own reads into a small ring of blocks; a block is filled again when every consumer has done
// with it. Nothing is copied. The reader starts at once and is joined when the object goes.
#include <QFile>
#include <atomic>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "base/api.h"

class CLOUD_API ReadAhead {
public:
    static constexpr int RingSize = 8;

    struct Block {
        const char* data = nullptr;
        qint64 size = 0;
    };
    enum class Next { Block, End, Failed, NotYet };

    // The file is open and stands at the first wanted byte; it is this object's alone until it goes. Throws
    // when memory or threads run out.
    ReadAhead(QFile& file, qint64 size, int consumers);
    ~ReadAhead();
    Q_DISABLE_COPY(ReadAhead)

    // The consumer's next block; its last one ends with done(). NotYet after patienceMs without one. Failed
    // when the file gave fewer bytes than wanted, and after stop().
    Next next(int consumer, Block& block, int patienceMs);
    void done(int consumer);
    void stop();

    qint64 readingNs() const { return readTime; }

private:
    void read();
    bool fill(int slot, qint64 wanted);
    bool waitForRoom();
    qint64 waiting() const;  // blocks that somebody still needs; the mutex is held

    QFile& file;
    const qint64 size;
    std::vector<std::unique_ptr<char[]>> ring;
    std::atomic<qint64> readTime{0};

    // Guards what follows. A block's bytes are the reader's until it is counted as filled, then its
    // consumers'.
    std::mutex mutex;
    std::condition_variable news;  // a block, the end or a failure
    std::condition_variable room;
    std::vector<Block> blocks;
    qint64 filled = 0;
    std::vector<qint64> consumed;
    bool isAtEnd = false;
    bool hasFailed = false;

    std::thread reader;
};
