/*
 * Plain answers for stopFinish: both forms give 1, clearing nothing.
 */
#include "facade/iclouddiskbase.h"

int ICloudDiskBase::stopFinish(const QVector<int>&, bool) { return 1; }
int ICloudDiskBase::stopFinish(const QVector<QString>&, bool) { return 1; }
