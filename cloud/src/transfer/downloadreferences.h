#pragma once
// Who still needs a download. Apart from the downloader, because whoever gives the last reference back still
// has its hands on the lock when the downloader may already be gone.
#include <condition_variable>
#include <mutex>

#include "transfer/filedownloader.h"

struct FileDownloader::References {
    std::mutex mutex;                 // guards the rest
    std::condition_variable changed;  // the count
    int count = 0;
    bool isAwaited = false;  // by the downloader's own thread, which then deletes it
};
