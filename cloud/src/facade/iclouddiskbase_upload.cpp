/*
 * Plain answers for uploading: the calls that take paths give 1 and leave the vectors and strings
 * passed to them untouched, and the scheduling call does nothing with its task.
 */
#include "facade/iclouddiskbase.h"

int ICloudDiskBase::h5UploadEx(const QString&, int, QVector<QString>&, QVector<QString>&, int, int, const QString&, const QString&, int, const QString&, const QString&, const QString&, int, const QString&, const QString&, int, const QString&) { return 1; }
int ICloudDiskBase::upload(const QString&, QVector<QString>&, QVector<QString>&, const QString&, int, int, const QString&, const QString&, const QString&, int, const QString&, int, QString, const QString&, int, const QString&) { return 1; }
void ICloudDiskBase::scheduleToUploadQueue(QSharedPointer<CloudFileBase>) {}
