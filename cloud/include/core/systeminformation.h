#pragma once
// Describes the computer for the log. Only the host uses it, from one thread at a time.
//
// If something can't be found out, its text is empty, has zeros or says "get fail".
#include <QString>

#include "base/api.h"
#include "core/singleton.h"

class CLOUD_API SystemInformation : public Singleton<SystemInformation> {
    friend class Singleton<SystemInformation>;

public:
    void collectData();  // writes the whole report into the log

    QString getLocalHostName();
    QString getCpuInfo();
    QString getNvidiaDriverVersion();  // one line for each graphics adapter of any maker
    QString getMemorySize();
    QString getSystemVersion();
    QString getCurrentCPU();  // always empty

    // These three return references. The next call of the same function changes the text.
    const QString& getDiskSize();
    const QString& getScreenSize();
    const QString& getProductName();

    QString getCurrentMemory(unsigned long processId);  // 0 stands for this process
    QString getSyncDiskMemory();                        // empty if the sync folder's program isn't running
    QString getBackupDiskMemory();
    unsigned long getProcessIdByName(const char* executable);  // 0 if it isn't running

protected:
    SystemInformation() = default;
    virtual ~SystemInformation() = default;

private:
    QString companionMemory(const char* executable);

    QString m_screenSize, m_diskSize, m_productName;
};
extern template class Singleton<SystemInformation>;
