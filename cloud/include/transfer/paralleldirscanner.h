#pragma once
// Walks through a local folder on several threads and calls a function for every entry.
#include <QDir>
#include <QStringList>
#include <functional>
#include <memory>
#include <string>

#include "base/api.h"
#include "base/async/threadpool.h"
#include "base/files/cxfileinfo.h"
#include "platform/directory.h"

struct ScanOptions {
    std::shared_ptr<ThreadPool> pool;       // if empty, the scan creates its own
    std::function<void(CXFileInfo)> visit;  // called with files and folders, from several threads
    // Called before each entry, from several threads. To end the scan, it must keep returning true: a single true skips
    // this entry and usually the rest of its folder, but no other folders.
    std::function<bool(CXFileInfo)> stop;
    QDir::Filters filters = QDir::Files | QDir::Dirs | QDir::NoSymLinks | QDir::NoDotAndDotDot;
    bool checkRoot = false;
    bool recursive = false;
    // Called with each folder that can't be listed, from any of the threads. The scan goes on as if the folder were
    // empty.
    std::function<void(const QString&)> unreadable;
    // If set, it gets the files instead of visit(): up to 500 paths at a time, all from one folder.
    std::function<void(const QStringList&)> visitFiles;
    Links links = Links::LeftOut;
};

class CLOUD_API ParallelDirScanner {
public:
    // Returns 0 when the scan has ended. If options.pool is set, it may return earlier, while the pool still works.
    // Returns -1 if checkRoot is set and stop() refuses the root folder.
    static int scan(const QString& root, ScanOptions options);
    static int scan(const std::string& root, ScanOptions options);
};
