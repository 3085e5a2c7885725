#pragma once
// A download of the disk's, as both of its managers carry it: they differ in where the file comes from.
#include <memory>

#include "disk/downloadrun.h"

using OriginOf = std::function<std::unique_ptr<DownloadOrigin>(const QSharedPointer<CloudFile>& file)>;

// On a worker's thread, which has the task's run and ends it. One that a host has called for takes and ends it here.
qint64 downloadForDisk(const QString& lsid, const OriginOf& originOf);
