#pragma once
// Creates a client for an account and a space. It logs the account in if necessary, and takes the address from the
// account's routes. Each call returns a new client, or null if the login fails.
#include <QSharedPointer>

#include "base/api.h"
#include "net/classic/cloudnetbase.h"
#include "net/mount/cloudmountpdsnet.h"

class CLOUD_API CloudNetFactory {
public:
    // module: the route of a client for the personal disk; empty means "personal". Other clients ignore it.
    // loginCode: receives the login's result, which tells why the returned client is null.
    static QSharedPointer<CloudNetBase> create(const QString& account, int businessType, QString module,
                                               qint64* loginCode = nullptr);
    static QSharedPointer<CloudNetPDSBase> pdsCreate(const QString& account, int businessType,
                                                     const QString& sessionId);
    static QSharedPointer<CloudMountPDSNet> mountCreate(const QString& account, int unused, const QString& sessionId);
};
