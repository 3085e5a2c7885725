#include "facade/iclouddisk.h"

QStringList ICloudDisk::m_h5waitUploadFile;
int ICloudDisk::m_h5waitUploadFileType = 0;
QString ICloudDisk::m_h5waitCloudPath;
QString ICloudDisk::m_uploadSrvPath;
QMutex ICloudDisk::mcommandLineUploadLock;

ICloudDisk::ICloudDisk() = default;
ICloudDisk::~ICloudDisk() = default;

bool ICloudDisk::getFilePlaceholderState(const QString&, int&, int&, int*) { return false; }
bool ICloudDisk::IsCloudFile(const QString&) { return false; }
void ICloudDisk::notifyCloudFileDownloaded(const CloudFileDownloadedResult&) {}
int ICloudDisk::accountLoginOut() { return 1; }
int ICloudDisk::commandLineUpload(const QStringList&, int, QString, QString) { return 1; }
int ICloudDisk::setH5currentDirId(int, QString, int) { return 1; }
int ICloudDisk::doCommandLineUpload() { return 1; }
