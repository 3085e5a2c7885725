#pragma once
// Readers of classic answers whose envelope has been found good. Pure functions of the answer.
#include <QDomElement>

#include "base/records/cloudfolder.h"
#include "net/classic/cloudnetbase.h"

namespace classic {

struct ListingPage {
    CloudNetBase::FileList nodes;
    qint64 nodeCount = -1;  // of the whole folder, -1 when the service didn't say
    bool isCompleted = false;
};
// Failed when the page can't be trusted; the nodes read until then are kept.
qint64 readListing(const QDomElement& root, int businessType, ListingPage& page);
qint64 readCreatedFolder(const QDomElement& root, int businessType, QSharedPointer<CloudFolder>& folder);

// Entries of a listing; null when an id, a parent or a sound size is missing.
QSharedPointer<CloudFolder> readCatalogInfo(const QDomElement& entry);
QSharedPointer<CloudFile> readContentInfo(const QDomElement& entry);

qint64 readUploadResult(const QDomElement& root, CloudNetUploadResponse& response);
QVector<CloudNetUploadInfo> readUploadTasks(const QDomElement& root);

// How a batch task is doing: its own result, and a reason for each of its items, empty for those that went
// well. False when the answer tells of no task.
bool readBatchTask(const QDomElement& answer, AsyncTaskInfo& info, qint64& result, QStringList& reasons);
QVector<CloudFile> readVersions(const QDomElement& answer);

// The code that a message in a refusal stands for, when it is a known one.
qint64 translateRefusal(const Reply& reply, qint64 code);

// Addresses stand at any depth of the answer; absent ones stay as they were.
void readDownloadUrl(const QString& answer, QString& url, QString& cdnUrl);

}  // namespace classic
