#pragma once
// Makes a logged-in client for an account and a space, pointed at the address that the account's routes give
// it. A new one each time; null when the login fails.
#include <QSharedPointer>

#include "base/api.h"
#include "net/classic/cloudnetbase.h"
#include "net/mount/cloudmountpdsnet.h"

class CLOUD_API CloudNetFactory {
public:
    // module: a route to take instead of the personal one; empty for none.
    // loginCode: why there is none.
    static QSharedPointer<CloudNetBase> create(const QString& account, int businessType, QString module,
                                               qint64* loginCode = nullptr);
    static QSharedPointer<CloudNetPDSBase> pdsCreate(const QString& account, int businessType,
                                                     const QString& sessionId);
    static QSharedPointer<CloudMountPDSNet> mountCreate(const QString& account, int unused, const QString& sessionId);
};
