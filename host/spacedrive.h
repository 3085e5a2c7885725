#pragma once
// The files that a family or a group shares.
#include "host/remotedrive.h"
#include "net/classic/cloudnetbase.h"

class SpaceDrive : public RemoteDrive {
public:
    // businessType: FamilySpace or GroupSpace. All that the account is in, each by a word that means it alone: its name,
    // or its id where others have the name or nobody can type it.
    static QMap<QString, Item> all(int businessType);
    // The one that is known by this there, or a Failure.
    SpaceDrive(int businessType, const QString& name);

    Item root() const override { return top; }
    QVector<Item> list(const Item& folder) const override;
    Item makeFolder(const Item& parent, const QString& name) const override;
    void moveInto(const Item& item, const Item& folder) const override;
    void rename(const Item& item, const Item& parent, const QString& name) const override;
    void throwAway(const Item& item) const override;
    QString spaceId() const override { return top->getsid(); }

    // Copies inside the service.
    void copyFromDrive(const Item& item, const Item& folder) const;
    void copyToDrive(const Item& item, const Item& folder) const;
    void copyFrom(const SpaceDrive& other, const Item& item, const Item& folder) const;

private:
    QSharedPointer<CloudNetBase> client() const;
    opCloudContentReq about(const Item& item) const;
    void runTask(int type, const SpaceDrive& from, const Item& item, const Item& folder) const;

    Item top;
};
