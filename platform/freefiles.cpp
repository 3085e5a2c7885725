#include "platform/freefiles.h"

#include <sys/eventfd.h>
#include <unistd.h>

#include <QAbstractEventDispatcher>
#include <QEventLoop>
#include <algorithm>
#include <mutex>
#include <vector>

namespace {
std::mutex asking;  // who asks takes files for a moment, which others would miss

bool canOpen(int number) {
    std::vector<int> files(size_t(number), -1);
    for (int& file : files) file = eventfd(0, EFD_CLOEXEC);
    for (const int file : files)
        if (file >= 0) close(file);
    return std::find(files.begin(), files.end(), -1) == files.end();
}
}  // namespace

bool hasFreeFiles(int number) {
    std::lock_guard lock(asking);
    return canOpen(number);
}

bool prepareEventLoop() {
    if (QAbstractEventDispatcher::instance()) return true;
    std::lock_guard lock(asking);
    if (!canOpen(SomeFreeFiles)) return false;
    QEventLoop();  // the thread keeps what the first one has made
    return true;
}
