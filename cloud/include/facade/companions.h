#pragma once
// What the disk façade asks of the sync folder and the backup disk, which run beside the host. Their links stand in
// a room of their own; without one, counts are 0 and the configuration fails.
#include "base/api.h"
#include "base/records/linkrecords.h"
#include "core/port.h"

class CLOUD_API Companions : public Port<Companions> {
public:
    virtual ~Companions() = default;
    virtual int callBackupDiskExe() { return 1; }
    virtual int closeBackupDiskExe() { return 1; }
    virtual int callCloudSyncDiskExe() { return 1; }
    virtual int closeCloudSyncDiskExe() { return 1; }
    virtual int syncTransferCount() { return 0; }
    virtual int backupTransferCount() { return 0; }
    virtual int setSyncConfig(SyncDiskConfig&) { return 1; }
};
