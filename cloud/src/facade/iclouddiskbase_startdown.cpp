#include "facade/iclouddiskbase.h"

int ICloudDiskBase::startDown(const QVector<int>&, bool) { return 1; }
int ICloudDiskBase::startDown(const QVector<QString>&, bool) { return 1; }
int ICloudDiskBase::pauseDown(const QVector<int>&, bool) { return 1; }
int ICloudDiskBase::pauseDown(const QVector<QString>&, bool) { return 1; }
