#include "facade/iclouddiskbase.h"

bool ICloudDiskBase::checkLimit(const QString&, int&, int) { return false; }
bool ICloudDiskBase::checkLimitNt(const std::wstring&, int&, int) { return false; }
bool ICloudDiskBase::hasUploadingTaskByDirectoryAndName(const QString&, const QString&, const QString&) { return false; }
bool ICloudDiskBase::delOfficeSameUploadTask(const QString&, const QString&) { return false; }
