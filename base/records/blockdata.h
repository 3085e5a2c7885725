#pragma once
// Two small records: a request to repair a folder's upload task, and a folder in a path that the host shows.
#include <QString>

#include "base/api.h"

// Asks to repair the task of a local folder: uploads wait for this folder, but its task is missing, or doesn't know the
// folder's id at the service.
struct CLOUD_API BlockData {
    QString folderPath;
    QString seqNo;
    QString plsid;  // the plsid of the waiting uploads; if the folder's task is missing, its new task gets this lsid

    bool operator==(const BlockData& other) const {
        return folderPath == other.folderPath && seqNo == other.seqNo && plsid == other.plsid;
    }
};

// One of the folders above a task, for the path that the host shows.
struct CLOUD_API SyncCloudPath {
    QString sid;
    QString name;
};
