#include "facade/iclouddiskbase.h"

int ICloudDiskBase::downloadDir(QSharedPointer<CloudFileBase>) { return 1; }
