#pragma once
// Counts who still needs a FileDownloader. This is an object of its own, because it must live longer than the
// downloader: when the last reference is released, the downloader may be deleted while the mutex is still locked.
#include <condition_variable>
#include <mutex>

#include "transfer/filedownloader.h"

struct FileDownloader::References {
    std::mutex mutex;                 // guards the members below
    std::condition_variable changed;  // notified by release()
    int count = 0;
    // True: waitForComplete() deletes the downloader when `count` is 0. Otherwise, release() does it.
    bool isAwaited = false;
};
