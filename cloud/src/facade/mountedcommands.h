#pragma once
// The person's commands for tasks of the mounted drive. Only the named tasks are meant, never what lies below them. Each
// says whether there was anything to do.
#include "cache/taskbook.h"

namespace mounted {

bool start(const QVector<int>& ids);  // what is held, with the folders that its uploads wait for
bool pause(const QVector<int>& ids);
bool stop(const QVector<int>& ids);  // for good; in the background its rows and partial files go

// A click on "pause all" or "start all". It also means the files that a request which began before is still making tasks for.
void allPaused(Direction direction);
void allStarted(Direction direction);
class SinceNow {
public:
    SinceNow(Direction direction);
    bool isAllPaused() const;
    bool isAllStarted() const;

    const Direction direction;

private:
    const int m_begin;
};
void pauseFiles(const TaskBook::Tasks& tasks);  // nobody could see that a folder is held

}  // namespace mounted
