#pragma once
// The newest task of each file, or of each folder, that has gone up lately: who asks again for what a person has stopped
// goes on with what is at the service of it.
#include <QHash>
#include <mutex>

#include "cache/taskstore.h"

class LatestUploads {
public:
    CloudFileBasePtr of(const TaskStore& store, const CloudFileBase& asked);
    CloudFileBasePtr exchange(const TaskStore& store, const CloudFileBasePtr& task);  // gives the one before it

private:
    struct Latest {
        CloudFileBasePtr task;
        bool isOld = false;  // it was over already when somebody looked before
    };
    void clean();

    std::mutex m_mutex;  // guards the others
    QHash<QString, Latest> m_all;
    int m_limit = 100;
};
