#include "facade/iclouddiskbase.h"
#include "facade/pagenews.h"
#include "platform/keepawake.h"

int ICloudDiskBase::m_h5currentUserId = -1;
int ICloudDiskBase::m_h5currenttype = 0;
QString ICloudDiskBase::m_h5currentDirId;
QAtomicInt ICloudDiskBase::m_cutoverStatus{0};
QAtomicInt ICloudDiskBase::m_asyncTransferOpInProgress{0};
QAtomicInt ICloudDiskBase::m_isHaveNewAccountLogin{0};

ICloudDiskBase::ICloudDiskBase() = default;
ICloudDiskBase::~ICloudDiskBase() = default;

int ICloudDiskBase::accountLoginOut() { return 1; }
void ICloudDiskBase::loadListData() {}
void ICloudDiskBase::loadTask() {}
void ICloudDiskBase::filterPauseTask(QVector<QString>&) {}
QString ICloudDiskBase::getCurrentAccount() const { return {}; }
int ICloudDiskBase::accountId(int) { return 1; }
bool ICloudDiskBase::isAccessDir(int) { return false; }
int ICloudDiskBase::getH5CurrentUserId() { return 1; }
void ICloudDiskBase::h5SetCurrentUserId(int) {}
QString ICloudDiskBase::getCurrentDirSid() const { return {}; }
void ICloudDiskBase::setCurrentDirSid(const QString&) {}
void ICloudDiskBase::refreshAccount(QString) {}
void ICloudDiskBase::refreshAccountId(QString) {}
void ICloudDiskBase::haveAccountLogin() {}
void ICloudDiskBase::setCutoverStatus(int) {}
void ICloudDiskBase::callBackupDiskExe() {}
void ICloudDiskBase::closeBackupDiskExe() {}
void ICloudDiskBase::callCloudSyncDiskExe() {}
void ICloudDiskBase::closeCloudSyncDiskExe() {}
int ICloudDiskBase::newSyncdiskListCount() { return 1; }
int ICloudDiskBase::BackupdiskListCount() { return 1; }
int ICloudDiskBase::setSyncDiskConfig(SyncDiskConfig&) { return 1; }
