#pragma once
// Leave to hash a file before its upload: as many at once as the setting UploadHashParallel says (1 to 3),
// and one on each volume, since two readers on one disk only slow each other down.
// CloudNetPDSBase::acquireUploadHashPermit gives it.
//
// A small file needn't wait behind large ones: when no permit is free it goes on without. Any thread may ask;
// a waiter holds nothing and hears a stop within 200 ms. A permit belongs to the volume that it was given
// for, even when that is unplugged meanwhile.
#include <QString>
#include <functional>

#include "base/api.h"

// Holds at most one permit, for one thread, and gives it back once.
class CLOUD_API UploadHashPermitGuard {
public:
    UploadHashPermitGuard() = default;
    UploadHashPermitGuard(const QString& filePath, const std::function<bool()>& stop)
        : lastResult(acquire(filePath, stop)) {}
    ~UploadHashPermitGuard() { release(); }
    Q_DISABLE_COPY(UploadHashPermitGuard)

    qint64 acquire(const QString& filePath,
                   const std::function<bool()>& stop);  // 0 at once while it holds one
    void release();
    qint64 result() const { return lastResult; }  // of the constructor that acquires

private:
    bool held = false;
    bool bypassed = false;
    QString filePath;
    qint64 lastResult = 0;
};
