#pragma once
// Computes digests of whole files, as upper-case hexadecimal text. Both functions return only after they have read the
// file. For digests of parts or of the first bytes, see base/files/filedigest.h.
#include <QCryptographicHash>
#include <QString>
#include <functional>

#include "base/api.h"

// Returns the SHA-1, SHA-256 or MD5 of the file. Empty if the file can't be read or changes meanwhile. If `md5` isn't
// null, it gets the MD5 from the same pass. `size` is ignored.
CLOUD_API QString FileHash(const QString& path, QCryptographicHash::Algorithm algorithm, qint64 size = 0,
                           QString* md5 = nullptr);

// Returns the MD5 of the file. Calls progress() with the percentage every 4 MiB, and with 100 after a success. If
// stop() returns true, the result is empty.
QString FileMd5(const QString& path, const std::function<void(int)>& progress = {},
                const std::function<bool()>& stop = {});
