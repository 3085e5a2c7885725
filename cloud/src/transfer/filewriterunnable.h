#pragma once
// A buffer of received bytes and where they belong.
//
// The exchange fills it straight from the connection and hands it on as a whole, so nothing is copied on the
// way to the disk. In the disk writer's queue it holds a reference on its download.
#include <algorithm>
#include <memory>

#include "platform/filebytes.h"
#include "targetfile.h"

class FileDownloader;
class QRunnable;

class FileWriteRunnable {
public:
    explicit FileWriteRunnable(qint64 capacity) : data(new char[size_t(capacity)]), capacity(capacity) {}

    void begin(std::shared_ptr<TargetFile> target, qint64 place) {
        file = std::move(target);
        offset = place;
        size = 0;
    }
    char* free() { return data.get() + size; }
    qint64 room() const { return capacity - size; }
    FileBytes bytes() const { return {data.get(), size}; }
    qint64 end() const { return offset + size; }

    std::shared_ptr<TargetFile> file;
    qint64 offset = 0;
    qint64 size = 0;
    FileDownloader* downloader = nullptr;
    bool isAwaited = false;     // the last of its download, whose user waits for it
    QRunnable* task = nullptr;  // a job in place of bytes; then all else is empty

private:
    const std::unique_ptr<char[]> data;  // uninitialised
    const qint64 capacity;
};

// Buffers for hard disks, used again: their memory is warm. Empty while nothing is downloaded.
class FileWriteRunnablePool {
public:
    static constexpr qint64 BufferSize = 1024 * 1024;

    static std::unique_ptr<FileWriteRunnable> acquire();
    static void release(std::unique_ptr<FileWriteRunnable> buffer);
    static void clear();
};
