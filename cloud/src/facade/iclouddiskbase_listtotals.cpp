#include "facade/iclouddiskbase.h"

int ICloudDiskBase::groupH5transferListGetAll(int, int, qint64&, qint64&, qint64&, bool&, bool&, bool&) { return 1; }
int ICloudDiskBase::calcuSpeed(QSharedPointer<CloudFileBase>, QString&, qint64&) { return 1; }
