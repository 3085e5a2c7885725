#include "facade/iclouddiskbase.h"

int ICloudDiskBase::openFile(int, CloudH5DownloadRequest&, bool) { return 1; }
int ICloudDiskBase::openFileById(int, CloudH5DownloadRequest&) { return 1; }
void ICloudDiskBase::notifyOpenFile(int, QString) {}
int ICloudDiskBase::openLocalExistFile(QSharedPointer<CloudFile>, const QString&) { return 1; }
