#pragma once
// Permits to hash a file before its upload. The setting UploadHashParallel limits how many permits exist at the same
// time (1 to 3). Each volume has only one, because reading two files at the same time slows a local disk down.
// CloudNetPDSBase::acquireUploadHashPermit gives the permits.
//
// With an UploadHashPermitGuard, a file of at most 600 MiB never waits: if no permit is free, it is hashed without one.
// Any thread may ask for a permit. A waiting thread holds no lock and notices a stop within 200 ms.
#include <QString>
#include <functional>

#include "base/api.h"

// Keeps a permit to hash one file, and gives it back in the destructor. Only one thread may use a guard.
class CLOUD_API UploadHashPermitGuard {
public:
    UploadHashPermitGuard() = default;
    UploadHashPermitGuard(const QString& filePath, const std::function<bool()>& stop)
        : m_lastResult(acquire(filePath, stop)) {}
    ~UploadHashPermitGuard() { release(); }
    Q_DISABLE_COPY(UploadHashPermitGuard)

    // Waits for a permit, unless this guard has one. Returns 0, or net::StopRequested if stop() returns true.
    qint64 acquire(const QString& filePath, const std::function<bool()>& stop);
    void release();
    qint64 result() const { return m_lastResult; }  // what acquire() has returned to the constructor

private:
    bool m_held = false;
    bool m_bypassed = false;
    QString m_filePath;
    qint64 m_lastResult = 0;
};
