#pragma once
// These functions send the host notices when a transfer has ended. A hook of the host may take long, and another user
// may log in meanwhile. So there are no notices about tasks of a user who has left.
#include "base/records/cloudfile.h"

// These two tell of large files and of a lost network.
void tellEndOfUpload(const CloudFileBasePtr& task, qint64 code, const QString& lsid, bool isClassic);
void tellEndOfDownload(const CloudFileBasePtr& task, qint64 code);
// Tells the host how the transfer of a file above 500 MB has ended. Ignores smaller files.
void tellOfLargeFile(const CloudFileBase& task, const QString& path, const QString& name, qint64 size, qint64 code);
void tellFailedFolder(const CloudFileBasePtr& task, qint64 code);  // it couldn't be made or scanned
void openArrived(CloudFile& file);                                 // has the host open it if the user wants that
void tellResult(const CloudFileBase& task, qint64 code);           // if the request has asked for the result
