/*
 * Reads a file on a thread of its own into a ring of blocks, which the consumers take at their own
 * pace by calling next() and then done(). m_filled and m_consumed count blocks from the start of
 * the file, and the count modulo RingSize gives the slot. A slot is filled again only after the
 * slowest consumer has released it. The mutex guards the counts and flags, but isn't held while
 * bytes are read or hashed.
 */
#include "base/files/readahead.h"

#include "base/async/threadretries.h"

#include <QElapsedTimer>
#include <algorithm>

namespace {
constexpr qint64 BlockSize = 1024 * 1024;  // small enough to stay in the processor's cache until it is hashed
}

ReadAhead::ReadAhead(QFile& file, qint64 size, int consumers)
    : m_file(file), m_size(size), m_blocks(RingSize), m_consumed(static_cast<size_t>(consumers), 0) {
    for (int slot = 0; slot < RingSize; ++slot) m_ring.emplace_back(new char[BlockSize]);
    m_reader = startThread([this] { read(); });
}

ReadAhead::~ReadAhead() {
    stop();
    m_reader.join();
}

ReadAhead::Next ReadAhead::next(int consumer, Block& block, int patienceMs) {
    std::unique_lock lock(m_mutex);
    const qint64 position = m_consumed[static_cast<size_t>(consumer)];
    const auto hasNews = [&] { return m_filled > position || m_isAtEnd || m_hasFailed; };
    if (!m_news.wait_for(lock, std::chrono::milliseconds(patienceMs), hasNews)) return Next::NotYet;
    // Asked before the blocks, so after stop() a consumer no longer gets those still waiting. At a
    // normal end it gets them all before End.
    if (m_hasFailed) return Next::Failed;
    if (m_filled == position) return Next::End;
    block = m_blocks[static_cast<size_t>(position % RingSize)];
    return Next::Block;
}

void ReadAhead::done(int consumer) {
    std::lock_guard lock(m_mutex);
    ++m_consumed[static_cast<size_t>(consumer)];
    // One call lowers waiting() by at most one, so a sleeping reader can't miss this value.
    if (waiting() == RingSize / 2) m_room.notify_one();
}

void ReadAhead::stop() {
    std::lock_guard lock(m_mutex);
    m_hasFailed = true;
    m_news.notify_all();
    m_room.notify_one();
}

qint64 ReadAhead::waiting() const { return m_filled - *std::min_element(m_consumed.begin(), m_consumed.end()); }

// When the ring is full, the reader sleeps until half of it is free. So it wakes up rarely and hardly disturbs the
// threads that hash.
bool ReadAhead::waitForRoom() {
    std::unique_lock lock(m_mutex);
    if (waiting() == RingSize) m_room.wait(lock, [this] { return m_hasFailed || waiting() <= RingSize / 2; });
    return !m_hasFailed;
}

bool ReadAhead::fill(int slot, qint64 wanted) {
    QElapsedTimer timer;
    timer.start();
    qint64 got = 0;
    while (got < wanted) {
        const qint64 bytes = m_file.read(m_ring[static_cast<size_t>(slot)].get() + got, wanted - got);
        // A short read is continued. 0 bytes mean that the file is shorter than m_size, which
        // counts as a failure.
        if (bytes <= 0) return false;
        got += bytes;
    }
    m_readTime += timer.nsecsElapsed();
    return true;
}

void ReadAhead::read() {
    for (qint64 offset = 0; offset < m_size; offset += BlockSize) {
        const qint64 wanted = std::min(BlockSize, m_size - offset);
        const int slot = static_cast<int>(offset / BlockSize % RingSize);
        if (!waitForRoom()) return;
        if (!fill(slot, wanted)) return stop();
        // The block is announced only when its bytes are complete.
        std::lock_guard lock(m_mutex);
        m_blocks[static_cast<size_t>(slot)] = {m_ring[static_cast<size_t>(slot)].get(), wanted};
        ++m_filled;
        m_news.notify_all();
    }
    std::lock_guard lock(m_mutex);
    m_isAtEnd = true;
    m_news.notify_all();
}
