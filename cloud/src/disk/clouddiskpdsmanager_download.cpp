#include "disk/clouddiskpdsmanager.h"

qint64 CloudDiskPDSManager::download(QString, std::function<void(unsigned int, unsigned int)>) { return 1; }
qint64 CloudDiskPDSManager::doDownloadEx(QSharedPointer<CloudFile>&, std::function<void(unsigned int, unsigned int)>) { return 1; }
