/*
 * Downloads a task's file through downloadForDisk(), which gets a function that makes a PdsOrigin
 * for the task.
 */
#include "disk/clouddiskpdsmanager.h"
#include "disk/pdsorigin.h"
#include "diskdownload.h"

qint64 CloudDiskPDSManager::download(QString lsid, std::function<void(unsigned int, unsigned int)>) {
    constexpr int OwnBusinessType = 20;  // the task's
    return downloadForDisk(lsid, [this](const QSharedPointer<CloudFile>& task) {
        // Captures the task by value, so the record lives as long as this function.
        const auto login = [this, task](qint64& code) { return getCloudNetEx(task, code, OwnBusinessType); };
        return std::make_unique<PdsOrigin>(task->businessType, login);
    });
}
