#pragma once
// The account's own disk, or its safe box once that is open. Uploads go on after an interruption.
#include "host/remotedrive.h"
#include "net/businesstype.h"
#include "net/pds/cloudnetpdsbase.h"

class PersonalDrive : public RemoteDrive {
public:
    // The session is the safe box's; without one it is the disk.
    explicit PersonalDrive(const QString& account, const QString& session = {})
        : businessType(session.isEmpty() ? PersonalSpace : SafeBoxSpace),
          account(account),
          session(session) {}
    const int businessType;
    // A client serves one call or one transfer.
    QSharedPointer<CloudNetPDSBase> client() const;

    Item root() const override;
    QVector<Item> list(const Item& folder) const override;
    Item child(const Item& folder, const QString& name) const override;
    Item makeFolder(const Item& parent, const QString& name) const override;
    void moveInto(const Item& item, const Item& folder) const override;
    void rename(const Item& item, const Item& parent, const QString& name) const override;
    void throwAway(const Item& item) const override;
    QString put(const QString& path, const Item& folder, const Item& present, Progress&) const override;
    AddressRequest addressOf(const Item& file) const override;

    void copyInto(const Item& item, const Item& folder) const;

private:
    QVector<Item> page(const Item& folder, QString& cursor) const;
    void waitFor(const QString& taskId, const QString& about) const;

    const QString account, session;
};
