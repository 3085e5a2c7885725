#include "core/systeminformation.h"

#include <QGuiApplication>
#include <QHostInfo>
#include <QScreen>
#include <QSysInfo>

#include "account/accountinterface.h"
#include "account/accountmanager.h"
#include "base/log.h"
#include "platform/machine.h"
#include "platform/processes.h"
#include "platform/volumes.h"

template class Singleton<SystemInformation>;

namespace {
constexpr const char* syncDisk = "syncDisk.exe";
constexpr const char* backupDisk = "cloudBackupDisk.exe";

QString gigabytes(qint64 bytes, int decimals) { return QString::number(double(bytes) / (1 << 30), 'f', decimals); }

QString clientVersion() {
    const QString version = AccountCommon::getVersion();
    return version.isEmpty() ? "8.8.0.20260828" : version;
}
}  // namespace

void SystemInformation::collectData() {
    // Collect all texts first. These functions may write log lines of their own, which would appear inside the report.
    const QString ruler(71, '-');
    const QPair<const char*, QString> lines[] = {
        {"product name: ", getProductName()},
        {"computer name: ", getLocalHostName()},
        {"cpu: ", getCpuInfo()},
        {"graphics: ", getNvidiaDriverVersion()},
        {"memory: ", getMemorySize()},
        {"system: ", getSystemVersion()},
        {"display: ", getScreenSize()},
        {"disk: ", getDiskSize()},
        {"app memory: ", getCurrentMemory(0)},
        {"sync memory: ", getSyncDiskMemory()},
        {"backup memory: ", getBackupDiskMemory()},
    };
    CLOUD_LOG_PLAIN(level::info) << "\r\n";
    CLOUD_LOG_PLAIN(level::info) << ruler;
    CLOUD_LOG_PLAIN(level::info) << "current version: " << clientVersion();
    CLOUD_LOG_PLAIN(level::info) << "cutover status: " << AccountManager::instance()->getCurrentUserCutoverStatus();
    for (const auto& [label, text] : lines) CLOUD_LOG_PLAIN(level::info) << label << text;
    CLOUD_LOG_PLAIN(level::info) << ruler << "\r\n";
}

QString SystemInformation::getLocalHostName() { return QHostInfo::localHostName(); }

QString SystemInformation::getCpuInfo() { return processorName(); }

QString SystemInformation::getNvidiaDriverVersion() {
    QString text;
    for (const QString& adapter : graphicsAdapters()) text += adapter + '\n';
    return text;
}

QString SystemInformation::getMemorySize() {
    MemorySizes sizes;
    readMemorySizes(sizes);
    return QString("available: %1 GB , total: %2 GB").arg(gigabytes(sizes.available, 2), gigabytes(sizes.total, 2));
}

QString SystemInformation::getSystemVersion() {
    const QString architecture = QSysInfo::currentCpuArchitecture().contains("64") ? " x64" : " x86";
    return QSysInfo::prettyProductName() + ' ' + architecture + "    (" + QSysInfo::kernelVersion() + ')';
}

QString SystemInformation::getCurrentCPU() { return {}; }

const QString& SystemInformation::getDiskSize() {
    m_diskSize.clear();
    for (const Volume& volume : userVolumes()) {
        VolumeSpace space;
        if (!readVolumeSpace(volume.root, space)) continue;
        m_diskSize += QString("[%1] available: %2G, total: %3G  ")
                          .arg(volumeRoot(volume.root), gigabytes(space.free, 1), gigabytes(space.total, 1));
    }
    return m_diskSize;
}

const QString& SystemInformation::getScreenSize() {
    m_screenSize.clear();
    int number = 0;
    for (const QScreen* screen : QGuiApplication::screens())
        m_screenSize += QString("screen %1, size : %2 * %3\n")
                            .arg(++number)
                            .arg(screen->geometry().width())
                            .arg(screen->geometry().height());
    return m_screenSize;
}

const QString& SystemInformation::getProductName() { return m_productName = productName(); }

QString SystemInformation::getCurrentMemory(unsigned long processId) {
    ProcessMemory memory;
    if (!readProcessMemory(qint64(processId), memory)) return "get fail";
    return QString("working size: %1 MB, page usage size: %2 MB")
        .arg(memory.workingSet >> 20)
        .arg(memory.pageUsage >> 20);
}

QString SystemInformation::companionMemory(const char* executable) {
    const unsigned long id = getProcessIdByName(executable);
    return id ? getCurrentMemory(id) : QString();
}

QString SystemInformation::getSyncDiskMemory() {
    const QString memory = companionMemory(syncDisk);
    if (memory.isEmpty())
        SpdlogBridge::getInstance().stream(level::info)
            << "file = " << __FILE__ << ", func = SystemInformation::getSyncDiskMemory, lien = " << __LINE__
            << ", cloudSynsDisk.exe pid is 0";
    return memory;
}

QString SystemInformation::getBackupDiskMemory() { return companionMemory(backupDisk); }

unsigned long SystemInformation::getProcessIdByName(const char* executable) {
    return static_cast<unsigned long>(findProcess(QString::fromUtf8(executable), Qt::CaseSensitive).id);
}
