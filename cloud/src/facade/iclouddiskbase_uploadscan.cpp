#include "facade/iclouddiskbase.h"

int ICloudDiskBase::uploadCreateDirEx(QSharedPointer<CloudFileBase>, int, int, const QString&, QSharedPointer<CloudFolder>) { return 1; }
