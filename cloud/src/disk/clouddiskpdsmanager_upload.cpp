/*
 * Returns 1 for every call, whatever the arguments are.
 */
#include "disk/clouddiskpdsmanager.h"

qint64 CloudDiskPDSManager::uploadEx(QString, const QMap<QString, QString>&) { return 1; }
