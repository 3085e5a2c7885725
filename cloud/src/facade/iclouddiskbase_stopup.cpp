/*
 * Plain answers for stopUpload: both forms give 1, stopping nothing.
 */
#include "facade/iclouddiskbase.h"

int ICloudDiskBase::stopUpload(const QVector<int>&, bool) { return 1; }
int ICloudDiskBase::stopUpload(const QVector<QString>&, bool) { return 1; }
