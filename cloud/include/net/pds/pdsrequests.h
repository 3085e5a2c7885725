#pragma once
// Small rules that several PDS requests share.
#include <QMap>
#include <QString>

#include "base/records/sliceinfo.h"
#include "base/results.h"

class QJsonObject;

namespace pds {

constexpr int Tries = 3, PauseMs = 1000;  // of most requests that are tried again

// The header that names this client, without login and content type.
constexpr int SecondPlatform = 2;
QMap<QString, QString> baseHeaders(int belongsPlatform);

// The services whose requests are signed lie under another path in the test environments.
QString signedServiceAt(const QString& address);

// The drive's root has an id of its own on the classic API; the PDS API calls it "/".
QString parentId(const QString& folderId);

// One part as the service wants it described: with the whole file's hash state at its start, from the second
// on.
QJsonObject buildPartInfosJson(const SliceUploadInfo& part, int hashAlgorithm);

// Why a local file could not be read.
qint64 checkLocalFileReadable(const QString& path);

}  // namespace pds
