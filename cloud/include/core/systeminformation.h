#pragma once
// What kind of machine the client runs on, for the log. Only the host asks, from one thread at a time.
//
// Nothing here fails: what can't be found out is an empty text, or says "get fail".
#include <QString>

#include "base/api.h"
#include "core/singleton.h"

class CLOUD_API SystemInformation : public Singleton<SystemInformation> {
    friend class Singleton<SystemInformation>;

public:
    void collectData();  // writes the whole report into the log

    QString getLocalHostName();
    QString getCpuInfo();
    QString getNvidiaDriverVersion();  // of every maker: one line for each graphics adapter
    QString getMemorySize();
    QString getSystemVersion();
    QString getCurrentCPU();  // always empty

    // These three give a text that the next call of the same function replaces.
    const QString& getDiskSize();
    const QString& getScreenSize();
    const QString& getProductName();

    QString getCurrentMemory(unsigned long processId);  // 0: this process
    QString getSyncDiskMemory();                        // empty while the companion doesn't run
    QString getBackupDiskMemory();
    unsigned long getProcessIdByName(const char* executable);  // 0 when there is none

protected:
    SystemInformation() = default;
    virtual ~SystemInformation() = default;

private:
    QString companionMemory(const char* executable);

    QString m_screenSize, m_diskSize, m_productName;
};
