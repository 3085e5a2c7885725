#include "platform/freefiles.h"

#include <fcntl.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <QAbstractEventDispatcher>
#include <QEventLoop>
#include <algorithm>
#include <mutex>
#include <vector>

namespace {
// Some daemons start programs without standard input, output and error. Then the next files and connections would get
// these numbers, and messages would be written into them. So when the library is loaded, this opens /dev/null instead.
[[maybe_unused]] const bool areStandardFilesOpen = [] {
    for (const int number : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO})
        if (fcntl(number, F_GETFD) == -1) open("/dev/null", O_RDWR);
    return true;
}();

std::mutex asking;  // canOpen() opens files for a moment: two threads at once would disturb each other

bool canOpen(int number) {
    std::vector<int> files(size_t(number), -1);
    for (int& file : files) file = eventfd(0, EFD_CLOEXEC);
    for (const int file : files)
        if (file >= 0) close(file);
    return std::find(files.begin(), files.end(), -1) == files.end();
}

int enough() { return int(std::clamp<long>(sysconf(_SC_OPEN_MAX) / 8, FewestFreeFiles, SomeFreeFiles)); }
}  // namespace

bool useFreeFiles(int number, const std::function<void()>& use) {
    std::lock_guard lock(asking);
    if (!canOpen(number)) return false;
    use();
    return true;
}

bool hasFreeFiles() {
    return useFreeFiles(enough(), [] {});
}

bool prepareEventLoop() {
    if (QAbstractEventDispatcher::instance()) return true;
    return useFreeFiles(enough(), [] { QEventLoop(); });  // this makes the event dispatcher for all loops of the thread
}
