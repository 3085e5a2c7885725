#pragma once
// Small values for the repair of uploads and for the host's pages.
#include <QString>

#include "base/api.h"

// Asks to repair the task of a local folder: uploads in it wait, but the folder doesn't exist at the service. Each
// folder is repaired by one request.
struct CLOUD_API BlockData {
    QString folderPath;
    QString seqNo;
    QString plsid;  // the lsid that the folder's task must have, because the uploads in it already name it

    bool operator==(const BlockData& other) const {
        return folderPath == other.folderPath && seqNo == other.seqNo && plsid == other.plsid;
    }
};

// One of the folders above a task, for the path that the host shows.
struct CLOUD_API SyncCloudPath {
    QString sid;
    QString name;
};
