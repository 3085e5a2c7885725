#pragma once
// The files that a family or a group shares. A file goes up in one piece.
#include "host/remotedrive.h"
#include "net/classic/cloudnetbase.h"

class SpaceDrive : public RemoteDrive {
public:
    // businessType: FamilySpace or GroupSpace. The one of that name, or a Failure.
    SpaceDrive(const QString& account, int businessType, const QString& name);
    QSharedPointer<CloudNetBase> client() const;

    Item root() const override { return top; }
    QVector<Item> list(const Item& folder) const override;
    Item child(const Item& folder, const QString& name) const override;
    Item makeFolder(const Item& parent, const QString& name) const override;
    void moveInto(const Item& item, const Item& folder) const override;
    void rename(const Item& item, const Item& parent, const QString& name) const override;
    void throwAway(const Item& item) const override;
    QString put(const QString& path, const Item& folder, const Item& present, Progress&) const override;
    AddressRequest addressOf(const Item& file) const override;

    // Copies inside the service.
    void copyFromDrive(const Item& item, const Item& folder) const;
    void copyToDrive(const Item& item, const Item& folder) const;
    void copyFrom(const SpaceDrive& other, const Item& item, const Item& folder) const;

private:
    opCloudContentReq about(const Item& item) const;
    void send(const QString& path, const CloudNetUploadResponse&, Progress&) const;

    const QString account;
    const int businessType;
    Item top;
};
