#include "wiring/connectrooms.h"

#include "disk/clouddiskpdsmanager.h"
#include "facade/iclouddisk.h"
#include "schedule/taskqueuemanager.h"

void connectRooms() {
    TaskQueueManager::installPorts();
    PdsDiskManager::setCurrent([]() -> PdsDiskManager* { return CloudDiskPDSManager::instance(); });
    TransferFacade::setCurrent([]() -> TransferFacade* { return ICloudDisk::instance(); });
}

[[maybe_unused]] static const bool isConnected = (connectRooms(), true);
