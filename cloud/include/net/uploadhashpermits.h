#pragma once
// Permits to hash a file before its upload. The setting UploadHashParallel limits how many permits exist at the same
// time (1 to 3). There is only one for each volume, since two files that are read from one local disk at the same time
// slow it down. CloudNetPDSBase::acquireUploadHashPermit gives the permits.
//
// A file of at most 600 MiB never waits behind large ones: if no permit is free, it is hashed without one. Any thread
// may ask for a permit. A waiting thread holds no lock and notices a stop within 200 ms. A permit belongs to the volume
// for which it was given, even if that volume is unplugged meanwhile.
#include <QString>
#include <functional>

#include "base/api.h"

// Holds at most one permit and returns it in the destructor. Each thread needs a guard of its own.
class CLOUD_API UploadHashPermitGuard {
public:
    UploadHashPermitGuard() = default;
    UploadHashPermitGuard(const QString& filePath, const std::function<bool()>& stop)
        : lastResult(acquire(filePath, stop)) {}
    ~UploadHashPermitGuard() { release(); }
    Q_DISABLE_COPY(UploadHashPermitGuard)

    qint64 acquire(const QString& filePath,
                   const std::function<bool()>& stop);  // 0 at once if this guard already has a permit
    void release();
    qint64 result() const { return lastResult; }  // what acquire() has returned to the constructor

private:
    bool held = false;
    bool bypassed = false;
    QString filePath;
    qint64 lastResult = 0;
};
