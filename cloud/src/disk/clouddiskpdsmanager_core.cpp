/*
 * Gives the manager's settings, session and client methods fixed answers. Setters drop their
 * argument and getters return an empty or constant value, so nothing is kept between calls and
 * their order doesn't matter.
 */
#include "disk/clouddiskpdsmanager.h"

CloudDiskPDSManager::CloudDiskPDSManager() = default;
CloudDiskPDSManager::~CloudDiskPDSManager() = default;

void CloudDiskPDSManager::setHost(QString) {}
QString CloudDiskPDSManager::getHost() const { return {}; }
void CloudDiskPDSManager::setPort(int) {}
int CloudDiskPDSManager::getPort() const { return 1; }
void CloudDiskPDSManager::setNetworkOptStatus(bool) {}
bool CloudDiskPDSManager::getNetworkOptStatus() { return false; }
void CloudDiskPDSManager::setLatestSboxSession(QString) {}
QString CloudDiskPDSManager::getLatestSboxSession() { return {}; }
QJsonObject CloudDiskPDSManager::QstringToJson(const QString&) { return {}; }
// Leaves the code argument untouched, so a caller that gets null reports the value it had set
// before, such as task::Failed.
QSharedPointer<CloudNetPDSBase> CloudDiskPDSManager::getCloudNetEx(QSharedPointer<CloudFileBase>, qint64&, int) { return {}; }
int CloudDiskPDSManager::getCloudNet(QSharedPointer<CloudFileBase>, CloudNetPDSBase&, int) { return 1; }
QString CloudDiskPDSManager::getCloudNetClassName(QSharedPointer<CloudNetPDSBase>) { return {}; }
