#pragma once
// Constants and small functions that several requests of the PDS API share.
#include <QMap>
#include <QString>

#include "base/records/sliceinfo.h"
#include "base/results.h"

class QJsonObject;

namespace pds {

constexpr int Tries = 3, PauseMs = 1000;  // for most requests that are tried again after a failure

constexpr int SecondPlatform = 2;  // accounts with this belongsPlatform need some other headers and addresses
// Headers that describe this client. They contain neither a login nor a content type.
QMap<QString, QString> baseHeaders(int belongsPlatform);

// Returns the address followed by the path for signed requests. Test environments have another path than production.
QString signedServiceAt(const QString& address);

// Converts the root folder's id of the classic API to "/", its id in the PDS API. Returns any other id unchanged.
QString parentId(const QString& folderId);

// Describes one part of a file for the service. From the second part on, this includes the intermediate state of the
// file's hash at the beginning of the part.
QJsonObject buildPartInfosJson(const SliceUploadInfo& part, int hashAlgorithm);

// Finds out why a local file couldn't be read. Returns a code for the reason, or Failed if no reason is found.
qint64 checkLocalFileReadable(const QString& path);

}  // namespace pds
