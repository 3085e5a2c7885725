#include "facade/iclouddiskbase.h"

void ICloudDiskBase::stopAllTransferThreads() {}
void ICloudDiskBase::setUploadTaskLimit(int) {}
void ICloudDiskBase::setDownloadTaskLimit(int) {}
void ICloudDiskBase::setDormancy(int) {}
std::vector<TaskProcessThread*> ICloudDiskBase::otherTaskLoops() const { return {}; }
std::vector<TaskProcessThread*> ICloudDiskBase::scanLoops() const { return {}; }
void ICloudDiskBase::init() {}
void ICloudDiskBase::createAndStartTransTaskProcess(int, int, QThreadPool&, std::vector<TaskProcessThread*>&, bool) {}
void ICloudDiskBase::ensureMountTaskProcessStarted() {}
void ICloudDiskBase::handleSleepControl(int) {}
