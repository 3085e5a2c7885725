#pragma once
// Walks a local folder on several threads and hands every entry to a visitor.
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
    std::shared_ptr<ThreadPool> pool;       // empty: one of the scan's own
    std::function<void(CXFileInfo)> visit;  // called from several threads
    std::function<bool(CXFileInfo)> stop;   // true ends the listing in work
    QDir::Filters filters = QDir::Files | QDir::Dirs | QDir::NoSymLinks | QDir::NoDotAndDotDot;
    bool checkRoot = false;
    bool recursive = false;
    // Called, from any of the threads, with each folder that can't be listed; it counts as empty otherwise.
    std::function<void(const QString&)> unreadable;
    // For the files, in place of visit and stop: the paths of up to 500 from one folder.
    std::function<void(const QStringList&)> visitFiles;
    Links links = Links::LeftOut;
};

class CLOUD_API ParallelDirScanner {
public:
    // Returns when everything is visited; -1 when stop refused the root itself.
    static int scan(const QString& root, ScanOptions options);
    static int scan(const std::string& root, ScanOptions options);
};
