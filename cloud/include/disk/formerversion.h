#pragma once
// An upload may replace the file that has its id at the service, but only if that file's content is from the same task.
// If somebody else has saved other content in it, the upload becomes a second file.
#include "net/pds/cloudnetpdsbase.h"

// Returns the digest of the content that the task has last announced to the service: in families and groups the MD5,
// else the HASH. Empty: unknown.
QString announcedDigest(const CloudFile& upload, int space);
// Returns whether the upload replaces older content at the service. After a restart the result can also be true for a
// new file, because rows don't store the older content's digest (contentHash).
bool isRenewal(const CloudFile& upload, int space);
// Returns whether the task itself has uploaded the content with this digest.
bool isOwnVersion(const CloudFile& upload, int space, const QString& there);
// Looks at the file that has the upload's id at the service, and gets its digest. The digest is empty if the file was
// moved within a family or group. Returns
//  - 0 if the upload may replace the content: it is from this task, or there is none (then the digest is empty),
//  - FileChanged if it mustn't, because somebody else may have saved the content,
//  - any other code if the service couldn't be asked.
qint64 lookAtFormer(CloudNetPDSBase& client, int space, const CloudFile& upload, QString* digest = nullptr);
