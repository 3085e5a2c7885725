#pragma once
// Downloads a file for a task of the disk. CloudDiskManager and CloudDiskPDSManager use this, with different origins.
#include <memory>

#include "disk/downloadrun.h"

using OriginOf = std::function<std::unique_ptr<DownloadOrigin>(const QSharedPointer<CloudFile>& file)>;

// Call it on a worker's thread, which has the task's run. If a host calls it, the run begins and ends here.
qint64 downloadForDisk(const QString& lsid, const OriginOf& originOf);
