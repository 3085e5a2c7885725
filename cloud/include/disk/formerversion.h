#pragma once
// An upload may replace the file that the service has under the upload's id, but only if that content is from the same
// task. If somebody else has saved another content there since, both files stay.
#include "net/pds/cloudnetpdsbase.h"

// Returns the digest that the task's last upload request has named, in the form of the service's listings. Empty:
// unknown.
QString announcedDigest(const CloudFile& upload, int space);
// Returns whether the upload replaces another content at the service. After a restart also true for new files, because
// rows don't have the old content's digest (contentHash).
bool isRenewal(const CloudFile& upload, int space);
// Returns whether the task itself has uploaded the content with this digest.
bool isOwnVersion(const CloudFile& upload, int space, const QString& there);
// Looks at the file that the service has under the upload's id, and gets its digest. 0: its content is from this task,
// or there is no file yet (empty digest). FileChanged: somebody else has saved it, so it mustn't be replaced. Any other
// code: nobody knows yet.
qint64 lookAtFormer(CloudNetPDSBase& client, int space, const CloudFile& upload, QString* digest = nullptr);
