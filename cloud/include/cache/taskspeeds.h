#pragma once
// The speed of many transfers together, for the transfer lists. The sum of the tasks' own speeds would be far too low for
// small files: most of them arrive before their speed is measured.
#include <optional>

#include "cache/taskbook.h"

struct TaskSpeeds {
    // Return the average speed of the last seconds, in bytes per second: below() that of all files below a top folder,
    // ofAll() that of all uploads or downloads of an account, or of all accounts in the book.
    //
    // If nothing was transferred for some seconds, they return `sum`, the sum of the tasks' own speeds. In the first
    // second after that, below() returns 0, because the time left can't be told yet.
    static qint64 below(const TaskBook& book, const QString& root, qint64 sum);
    static qint64 ofAll(const TaskBook& book, cloudcore::Direction direction, qint64 sum,
                        std::optional<int> account = {});
};
