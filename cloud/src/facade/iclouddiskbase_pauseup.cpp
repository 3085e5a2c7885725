#include "facade/iclouddiskbase.h"

int ICloudDiskBase::pauseUpload(const QVector<int>&, bool) { return 1; }
int ICloudDiskBase::pauseUpload(const QVector<QString>&, bool) { return 1; }
