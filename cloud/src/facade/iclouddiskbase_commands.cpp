/*
 * Answers each command, whether it names its transfers by number, by text or not at all, with 1
 * and changes no task.
 */
#include "facade/iclouddiskbase.h"

int ICloudDiskBase::start(const QVector<int>&, int, bool) { return 1; }
int ICloudDiskBase::start(const QVector<QString>&, int, bool) { return 1; }
int ICloudDiskBase::pause(QVector<int>, int, bool) { return 1; }
int ICloudDiskBase::pause(QVector<QString>, int, bool) { return 1; }
int ICloudDiskBase::stop(const QVector<int>&, int, bool) { return 1; }
int ICloudDiskBase::stop(const QVector<QString>&, int, bool) { return 1; }
// The handler that the constructor gives to m_bulk calls this or pauseAll() after awaitTasks() and
// drops the result.
int ICloudDiskBase::startAll(int) { return 1; }
int ICloudDiskBase::pauseAll(int) { return 1; }
int ICloudDiskBase::stopAll(int, const QVector<int>&) { return 1; }
int ICloudDiskBase::h5OperateTransferEx(int, int, int, const QVector<int>&, const QVector<int>&, int, QString) { return 1; }
int ICloudDiskBase::h5OperateTransferEx(int, int, int, const QVector<QString>&, const QVector<int>&, int, QString) { return 1; }
int ICloudDiskBase::delCreateDirTaskDBCache() { return 1; }
