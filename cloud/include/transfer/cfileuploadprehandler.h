#pragma once
// Before an upload: a file of the synchronised folder may be a placeholder whose content the host has to fetch first.
//
// An upload worker waits for that; the host reports the outcome, and pausing or stopping the upload ends the wait.
#include <QString>
#include <QVector>

#include "base/api.h"
#include "net/classic/records.h"

class CLOUD_API CFileUploadPreHandler {
public:
    qint64 preProcessUploadFile(QString localPath, QString lsid);  // 0: the file is there
    bool DownloadCloudFile(QString localPath, QString lsid);
    bool isInCurrentSyncDir(QString path);
    QString normalizeSyncPath(QString path);

    static void notifyCloudFileDownloaded(const CloudFileDownloadedResult& result);
    static void abortWaits(const QVector<QString>& lsids);
    static void cancelWaitingUploads(const QVector<QString>& lsids) { abortWaits(lsids); }
    static void abortAllWaits();
    static void clearCloudFileResults();
};
