#include "base/files/readahead.h"

#include "base/async/threadretries.h"

#include <QElapsedTimer>
#include <algorithm>

namespace {
constexpr qint64 BlockSize = 1024 * 1024;  // small enough to stay in the processor's cache until it is hashed
}

ReadAhead::ReadAhead(QFile& file, qint64 size, int consumers)
    : file(file), size(size), blocks(RingSize), consumed(static_cast<size_t>(consumers), 0) {
    for (int slot = 0; slot < RingSize; ++slot) ring.emplace_back(new char[BlockSize]);
    reader = startThread([this] { read(); });
}

ReadAhead::~ReadAhead() {
    stop();
    reader.join();
}

ReadAhead::Next ReadAhead::next(int consumer, Block& block, int patienceMs) {
    std::unique_lock lock(mutex);
    const qint64 position = consumed[static_cast<size_t>(consumer)];
    const auto hasNews = [&] { return filled > position || isAtEnd || hasFailed; };
    if (!news.wait_for(lock, std::chrono::milliseconds(patienceMs), hasNews)) return Next::NotYet;
    if (hasFailed) return Next::Failed;
    if (filled == position) return Next::End;
    block = blocks[static_cast<size_t>(position % RingSize)];
    return Next::Block;
}

void ReadAhead::done(int consumer) {
    std::lock_guard lock(mutex);
    ++consumed[static_cast<size_t>(consumer)];
    if (waiting() == RingSize / 2) room.notify_one();
}

void ReadAhead::stop() {
    std::lock_guard lock(mutex);
    hasFailed = true;
    news.notify_all();
    room.notify_one();
}

qint64 ReadAhead::waiting() const { return filled - *std::min_element(consumed.begin(), consumed.end()); }

// When the ring is full, the reader sleeps until half of it is free. So it wakes up rarely and hardly disturbs the
// threads that hash.
bool ReadAhead::waitForRoom() {
    std::unique_lock lock(mutex);
    if (waiting() == RingSize) room.wait(lock, [this] { return hasFailed || waiting() <= RingSize / 2; });
    return !hasFailed;
}

bool ReadAhead::fill(int slot, qint64 wanted) {
    QElapsedTimer timer;
    timer.start();
    qint64 got = 0;
    while (got < wanted) {
        const qint64 bytes = file.read(ring[static_cast<size_t>(slot)].get() + got, wanted - got);
        if (bytes <= 0) return false;
        got += bytes;
    }
    readTime += timer.nsecsElapsed();
    return true;
}

void ReadAhead::read() {
    for (qint64 offset = 0; offset < size; offset += BlockSize) {
        const qint64 wanted = std::min(BlockSize, size - offset);
        const int slot = static_cast<int>(offset / BlockSize % RingSize);
        if (!waitForRoom()) return;
        if (!fill(slot, wanted)) return stop();
        std::lock_guard lock(mutex);
        blocks[static_cast<size_t>(slot)] = {ring[static_cast<size_t>(slot)].get(), wanted};
        ++filled;
        news.notify_all();
    }
    std::lock_guard lock(mutex);
    isAtEnd = true;
    news.notify_all();
}
