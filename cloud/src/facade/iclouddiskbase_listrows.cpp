/*
 * Returns 1 and adds nothing to the array passed in.
 */
#include "facade/iclouddiskbase.h"

int ICloudDiskBase::groupH5transferListResponseNew(int, int, int, QVector<QString>&, QJsonArray&, int) { return 1; }
