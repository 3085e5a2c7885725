#include "facade/iclouddiskbase.h"

int ICloudDiskBase::startUpload(const QVector<int>&, bool) { return 1; }
int ICloudDiskBase::startUpload(const QVector<QString>&, bool) { return 1; }
