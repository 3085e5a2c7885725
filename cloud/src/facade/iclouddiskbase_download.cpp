/*
 * Answers with 1 and makes no task; what genDownNode() takes by reference stays as the caller
 * passed it.
 */
#include "facade/iclouddiskbase.h"

int ICloudDiskBase::downloadEx(const QVector<CloudH5DownloadRequest>&, int, const QString&, const QString&) { return 1; }
int ICloudDiskBase::doAddDownloadBase(QSharedPointer<CloudFileBase>, bool, int) { return 1; }
int ICloudDiskBase::genDownNode(CloudH5DownloadRequest&, int, int, const QString&, QVector<QSharedPointer<CloudFileBase>>&) { return 1; }
