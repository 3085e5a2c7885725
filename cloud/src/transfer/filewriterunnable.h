#pragma once
// A buffer with received bytes and their place in the local file.
//
// FileDownloader reads from the connection directly into it. The same buffer is then written to the disk, so nothing is
// copied in between. While it is in the disk writer's queue, its FileDownloader isn't deleted.
#include <algorithm>
#include <memory>

#include "platform/filebytes.h"
#include "targetfile.h"

class FileDownloader;
class QRunnable;

class FileWriteRunnable {
public:
    explicit FileWriteRunnable(qint64 capacity) : m_data(new char[size_t(capacity)]), m_capacity(capacity) {}

    void begin(std::shared_ptr<TargetFile> target, qint64 place) {
        file = std::move(target);
        offset = place;
        size = 0;
    }
    char* free() { return m_data.get() + size; }
    qint64 room() const { return m_capacity - size; }
    FileBytes bytes() const { return {m_data.get(), size}; }
    qint64 end() const { return offset + size; }

    std::shared_ptr<TargetFile> file;
    qint64 offset = 0;
    qint64 size = 0;
    FileDownloader* downloader = nullptr;
    bool isAwaited = false;     // True: the writer doesn't wait for more buffers before writing it
    QRunnable* task = nullptr;  // a job to run instead of writing bytes

private:
    const std::unique_ptr<char[]> m_data;  // not filled with zeros, which would take time
    const qint64 m_capacity;
};

// Keeps used buffers for further downloads to hard disks, because new memory would be slower. It is emptied when the
// disk writer has had nothing to do for a while.
class FileWriteRunnablePool {
public:
    static constexpr qint64 BufferSize = 1024 * 1024;

    static std::unique_ptr<FileWriteRunnable> acquire();
    static void release(std::unique_ptr<FileWriteRunnable> buffer);
    static void clear();
};
