#pragma once
// Prepares the upload of a file from the sync folder. Such a file may be a placeholder: its content isn't on this
// machine, and the host has to fetch it first.
//
// An upload worker waits until the host reports the result. Pausing or stopping the upload ends the wait.
#include <QString>
#include <QVector>

#include "base/api.h"
#include "net/classic/records.h"

class CLOUD_API CFileUploadPreHandler {
public:
    // If the file is a placeholder in the sync folder, waits until the host has fetched its content. Returns 1 if that
    // fails, or else 0.
    qint64 preProcessUploadFile(QString localPath, QString lsid);
    bool DownloadCloudFile(QString localPath, QString lsid);
    bool isInCurrentSyncDir(QString path);
    QString normalizeSyncPath(QString path);

    static void notifyCloudFileDownloaded(const CloudFileDownloadedResult& result);
    static void abortWaits(const QVector<QString>& lsids);
    static void cancelWaitingUploads(const QVector<QString>& lsids) { abortWaits(lsids); }
    static void abortAllWaits();
    static void clearCloudFileResults();
};
