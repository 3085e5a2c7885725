/*
 * Plain answers for stopDown: both forms give 1, stopping nothing.
 */
#include "facade/iclouddiskbase.h"

int ICloudDiskBase::stopDown(const QVector<int>&, bool) { return 1; }
int ICloudDiskBase::stopDown(const QVector<QString>&, bool) { return 1; }
