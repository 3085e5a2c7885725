/*
 * Writes none of its outputs, so callers must initialise them first.
 */
#include "facade/iclouddiskbase.h"

int ICloudDiskBase::h5transferListNew(int, int, const QString&, int, int, QJsonValue&, int, QString, int) { return 1; }
void ICloudDiskBase::getSpeedAll(qint64&, qint64&) {}
