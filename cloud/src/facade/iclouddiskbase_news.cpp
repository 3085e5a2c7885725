#include "facade/iclouddiskbase.h"

int ICloudDiskBase::h5PushMessage(int) { return 1; }
int ICloudDiskBase::h5PushTransferCount() { return 1; }
int ICloudDiskBase::h5PushTransferScanProgress(const QSharedPointer<CloudFolder>&) { return 1; }
void ICloudDiskBase::noticeH5PushListModify(int, int, QStringList) {}
int ICloudDiskBase::pushTransferListError(int, int, int) { return 1; }
int ICloudDiskBase::onH5GetTransferCountEx(int, int, QJsonValue&, int, QString) { return 1; }
int ICloudDiskBase::onH5GetTransferCount(int, int, QJsonValue&) { return 1; }
int ICloudDiskBase::pushH5LoadCurrentPage(int) { return 1; }
int ICloudDiskBase::pushH5LoadCurrentPage(QString) { return 1; }
