/*
 * Answers every command here with 1 at once, without touching a task, a queue or a list.
 */
#include "facade/iclouddiskbase.h"

int ICloudDiskBase::startUploadAll() { return 1; }
int ICloudDiskBase::startDownAll() { return 1; }
int ICloudDiskBase::stopUploadAll() { return 1; }
int ICloudDiskBase::stopDownAll() { return 1; }
int ICloudDiskBase::stopFinishAll() { return 1; }
int ICloudDiskBase::pauseUploadAll() { return 1; }
int ICloudDiskBase::pauseDownAll() { return 1; }
