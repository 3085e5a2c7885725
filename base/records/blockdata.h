#pragma once
// Small values for the repair of uploads and for the host's pages.
#include <QString>

#include "base/api.h"

// Asks to repair the task of a local folder: uploads wait for this folder, but its task is missing, or doesn't know the
// folder's id at the service.
struct CLOUD_API BlockData {
    QString folderPath;
    QString seqNo;
    QString plsid;  // the lsid for the folder's task; the uploads in the folder already have it as their plsid

    bool operator==(const BlockData& other) const {
        return folderPath == other.folderPath && seqNo == other.seqNo && plsid == other.plsid;
    }
};

// One of the folders above a task, for the path that the host shows.
struct CLOUD_API SyncCloudPath {
    QString sid;
    QString name;
};
