/*
 * Answers three steps of an upload with the fixed code 1. The reference arguments, such as the
 * response and the flag, stay as the caller has set them.
 */
#include "disk/clouddiskpdsmanager.h"

qint64 CloudDiskPDSManager::getUploadUrl(QSharedPointer<CloudNetPDSBase>&, QSharedPointer<CloudFile>&, CloudNetUploadPDSResponse&, int, const QMap<QString, QString>&) { return 1; }
qint64 CloudDiskPDSManager::updateUploadTaskUrl(QSharedPointer<CloudNetPDSBase>&, QSharedPointer<CloudFile>&, bool&, CloudNetUploadPDSResponse&, const QMap<QString, QString>&) { return 1; }
qint64 CloudDiskPDSManager::fetchNextUploadSliceUrls(QSharedPointer<CloudNetPDSBase>&, QSharedPointer<CloudFile>&, CloudNetUploadPDSResponse&, bool, const QMap<QString, QString>&) { return 1; }
