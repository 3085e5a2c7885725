#pragma once
// What the host is told when a transfer has ended: of large files, of a lost network, and once of answers after which
// its pages have to be read anew. It may take its time with each, and somebody else be here by then: he hears nothing.
#include "base/records/cloudfile.h"

void tellEndOfUpload(const CloudFileBasePtr& task, qint64 code, const QString& lsid, bool isClassic);
void tellEndOfDownload(const CloudFileBasePtr& task, qint64 code);
// Only that a large file has come through, or why not.
void tellOfLargeFile(const CloudFileBase& task, const QString& path, const QString& name, qint64 size, qint64 code);
void tellFailedFolder(const CloudFileBasePtr& task, qint64 code);  // it couldn't be made, or gone through
void openArrived(CloudFile& file);                                 // if its person waits to see it
void tellResult(const CloudFileBase& task, qint64 code);           // if whoever asked for the transfer wants it
