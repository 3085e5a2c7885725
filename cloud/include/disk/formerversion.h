#pragma once
// An upload may replace the file that the service has under the upload's id, but only if that content is from the same
// task. If somebody else has saved another content there since, both files stay.
#include "net/pds/cloudnetpdsbase.h"

// Returns the digest of the content that the task has last announced, in the form of the service's listings. Empty:
// unknown.
QString announcedDigest(const CloudFile& upload, int space);
// Returns whether the upload replaces another content of the same file at the service. Also true if that is unknown, as
// after a restart: only the record has the old content's digest (contentHash), not its row.
bool isRenewal(const CloudFile& upload, int space);
// Returns whether the task itself has uploaded the content with this digest.
bool isOwnVersion(const CloudFile& upload, int space, const QString& there);
// Looks at the file that the service has under the upload's id, and gets its digest. Returns 0 if its content is from
// this task, or if there is no file yet (then the digest is empty). FileChanged: somebody else has saved it, so it
// mustn't be replaced. Any other code: nobody knows yet.
qint64 lookAtFormer(CloudNetPDSBase& client, int space, const CloudFile& upload, QString* digest = nullptr);
