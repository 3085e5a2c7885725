#pragma once
// Reads a file on a thread of its own, ahead of one or two other threads that work on the bytes. These threads are
// called consumers.
//
// The reader fills a small ring of blocks, and consumers use the blocks without copying them. A block is filled again
// when all consumers have called done() for it. The constructor starts the reader, and the destructor ends it.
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

    // The file must be open at the first wanted byte. The caller must not use it while this object exists. Throws if
    // there isn't enough memory.
    ReadAhead(QFile& file, qint64 size, int consumers);
    ~ReadAhead();
    Q_DISABLE_COPY(ReadAhead)

    // Waits for the consumer's next block. The consumer must have called done() for the previous block. NotYet: there
    // was no block within patienceMs. Failed: the file had fewer bytes than wanted, or stop() was called.
    Next next(int consumer, Block& block, int patienceMs);
    void done(int consumer);
    void stop();

    qint64 readingNs() const { return m_readTime; }

private:
    void read();
    bool fill(int slot, qint64 wanted);
    bool waitForRoom();
    qint64 waiting() const;  // how many filled blocks are still needed. The caller holds m_mutex.

    QFile& m_file;
    const qint64 m_size;
    std::vector<std::unique_ptr<char[]>> m_ring;
    std::atomic<qint64> m_readTime{0};

    // Guards the members below. The bytes in the blocks need no lock: only the reader uses a block until it is counted
    // in m_filled, and then only the consumers.
    std::mutex m_mutex;
    std::condition_variable m_news;  // notified of a new block, the file's end or a failure
    std::condition_variable m_room;  // notified when half of the ring is free
    std::vector<Block> m_blocks;
    qint64 m_filled = 0;
    std::vector<qint64> m_consumed;
    bool m_isAtEnd = false;
    bool m_hasFailed = false;

    std::thread m_reader;
};
