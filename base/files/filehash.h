#pragma once
// Digests of whole files in upper-case hexadecimal, read once. Both block while they read.
// For a stop, parts or the first bytes only see base/files/filedigest.h.
#include <QCryptographicHash>
#include <QString>
#include <functional>

#include "base/api.h"

// SHA-1, SHA-256 or MD5 of the whole file, whatever size says; empty when it can't be read or changed
// meanwhile. With md5 given, that digest is made in the same pass.
CLOUD_API QString FileHash(const QString& path, QCryptographicHash::Algorithm algorithm, qint64 size = 0,
                           QString* md5 = nullptr);

// Progress in percent, every 4 MiB and once at the end of a file that could be read.
QString FileMd5(const QString& path, const std::function<void(int)>& progress = {},
                const std::function<bool()>& stop = {});
