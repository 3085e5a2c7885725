#pragma once
// What the service has already by the id of an upload, and whether that may give way. Somebody else may have saved it since the
// task has put it there: then both stay.
#include "net/pds/cloudnetpdsbase.h"

// The digest of what its task has announced last, as the service lists it; empty: nobody knows.
QString announcedDigest(const CloudFile& upload, int space);
// Has the service something else by the upload's id until it is complete? Its digest stands in the record (contentHash),
// as long as this process lives.
bool isRenewal(const CloudFile& upload, int space);
// Is this what its task has left there?
bool isOwnVersion(const CloudFile& upload, int space, const QString& there);
// Looks at what is there by the upload's id, and of which digest. 0: what its task has left there, or nothing yet, which has no
// digest. FileChanged: somebody else has saved it, so it mustn't give way. Any other code: nobody knows yet.
qint64 lookAtFormer(CloudNetPDSBase& client, int space, const CloudFile& upload, QString* digest = nullptr);
