#pragma once
// What the host is told when a transfer has ended: of large files, of a lost network, and once of answers after which
// its pages have to be read anew.
#include "base/records/cloudfilebase.h"

void tellEndOfUpload(const CloudFileBasePtr& task, qint64 code, const QString& lsid, bool isClassic);
void tellEndOfDownload(const CloudFileBasePtr& task, qint64 code);
// Only that a large file has come through, or why not; the operation is "OP_UPLOAD" or "OP_DOWNLOAD".
void tellOfLargeFile(const char* operation, const QString& path, const QString& name, qint64 size, qint64 code);
void tellFailedFolder(const CloudFileBasePtr& task, qint64 code);  // it couldn't be made, or gone through
