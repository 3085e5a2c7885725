#pragma once
// The files that a family or a group shares.
#include "host/remotedrive.h"
#include "net/classic/cloudnetbase.h"

class SpaceDrive : public RemoteDrive {
public:
    // Returns all families (FamilySpace) or all groups (GroupSpace) of the account. The key of each is what the user
    // types to name it: its name, or its id if another one has the same name or if the name can't be typed.
    static QMap<QString, Item> all(int businessType);
    // Opens the family or group that has the key `name` in all(). Throws a Failure if there is none.
    SpaceDrive(int businessType, const QString& name);

    Item root() const override { return m_top; }
    QVector<Item> list(const Item& folder) const override;
    Item makeFolder(const Item& parent, const QString& name) const override;
    void moveInto(const Item& item, const Item& folder) const override;
    void rename(const Item& item, const Item& parent, const QString& name) const override;
    void throwAway(const Item& item) const override;
    QString spaceId() const override { return m_top->getsid(); }

    // These let the service copy an item: from the personal disk into this space, from this space to the personal disk,
    // or from another family or group into this one.
    void copyFromDrive(const Item& item, const Item& folder) const;
    void copyToDrive(const Item& item, const Item& folder) const;
    void copyFrom(const SpaceDrive& other, const Item& item, const Item& folder) const;

private:
    QSharedPointer<CloudNetBase> client() const;
    opCloudContentReq about(const Item& item) const;
    void runTask(int type, const SpaceDrive& from, const Item& item, const Item& folder) const;

    Item m_top;
};
