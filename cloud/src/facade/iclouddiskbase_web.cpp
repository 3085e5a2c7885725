#include "facade/iclouddiskbase.h"

int ICloudDiskBase::jumpWebRecycle(int) { return 1; }
int ICloudDiskBase::jumpWebChangePassword(int) { return 1; }
int ICloudDiskBase::jumpWebDocPreview(int, QString) { return 1; }
int ICloudDiskBase::jumpWebPlatformUrllink(int, QString) { return 1; }
int ICloudDiskBase::jumpWebZavizo() { return 1; }
int ICloudDiskBase::jumpAIWebchat() { return 1; }
int ICloudDiskBase::jumpWebShare(const QString&, const QString&, const QString&) { return 1; }
int ICloudDiskBase::h5OpenWebExtractFile(const QString&, int) { return 1; }
int ICloudDiskBase::h5OpenWebSite(QString) { return 1; }
int ICloudDiskBase::dataReporting(QString) { return 1; }
int ICloudDiskBase::h5Passthrough(QString, const QString&, const QString&, QString&, bool, bool, int, int) { return 1; }
int ICloudDiskBase::h5Passthrough(const QString&, const QString&, QString&, bool, bool, int) { return 1; }
int ICloudDiskBase::h5AlbumPassthrough(QString, const QString&, const QString&, QString&, bool, bool, int, int) { return 1; }
int ICloudDiskBase::h5AlbumPassthrough(const QString&, const QString&, QString&, bool, bool, int) { return 1; }
