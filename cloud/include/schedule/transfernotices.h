#pragma once
// These functions send the host notices when a transfer has ended. They send none about a task of an earlier user:
// another user may have logged in since the transfer ended.
#include "base/records/cloudfile.h"

// These two tell the host about the end of a transfer if the file is large, or if the network was lost.
void tellEndOfUpload(const CloudFileBasePtr& task, qint64 code, const QString& lsid, bool isClassic);
void tellEndOfDownload(const CloudFileBasePtr& task, qint64 code);
// Tells the host how the transfer of a file above 500 MB has ended. Ignores smaller files.
void tellOfLargeFile(const CloudFileBase& task, const QString& path, const QString& name, qint64 size, qint64 code);
void tellFailedFolder(const CloudFileBasePtr& task, qint64 code);
// Asks the host to open a downloaded file, if the user is waiting for that.
void openArrived(CloudFile& file);
// Tells the host the transfer's result, if the request has asked for it.
void tellResult(const CloudFileBase& task, qint64 code);
