#pragma once
// Small values that the task queues pass around.
#include <QString>

#include "base/api.h"

// A local folder whose record at the service is missing and holds up an upload. One request a folder.
struct CLOUD_API BlockData {
    QString folderPath;
    QString seqNo;
    QString plsid;  // what the repaired folder record must carry

    bool operator==(const BlockData& other) const {
        return folderPath == other.folderPath && seqNo == other.seqNo && plsid == other.plsid;
    }
};

// One folder on the way up from a task, for the folder picker.
struct CLOUD_API SyncCloudPath {
    QString sid;
    QString name;
};
