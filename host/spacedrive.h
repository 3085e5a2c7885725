#pragma once
// The files that a family or a group shares. The library keeps no tasks of them yet: each file goes up and
// down in one piece, while its caller waits (host/spacetransfers.h).
#include "host/remotedrive.h"
#include "net/classic/cloudnetbase.h"

class SpaceDrive : public RemoteDrive {
public:
    // businessType: FamilySpace or GroupSpace. The one of that name, or a Failure.
    SpaceDrive(int businessType, const QString& name);

    Item root() const override { return top; }
    QVector<Item> list(const Item& folder) const override;
    Item makeFolder(const Item& parent, const QString& name) const override;
    void moveInto(const Item& item, const Item& folder) const override;
    void rename(const Item& item, const Item& parent, const QString& name) const override;
    void throwAway(const Item& item) const override;
    void put(const QStringList& paths, const Item& folder) const override;
    void get(const QVector<Item>& items, const QString& folder) const override;

    // present: what has the file's name in the folder, if anything; the new bytes take its place. False: they
    // are what is there already.
    bool putFile(const QString& path, const Item& folder, const Item& present) const;
    // An old file stays until all of the new one is there.
    void getFile(const Item& file, const QString& path) const;

    // Copies inside the service.
    void copyFromDrive(const Item& item, const Item& folder) const;
    void copyToDrive(const Item& item, const Item& folder) const;
    void copyFrom(const SpaceDrive& other, const Item& item, const Item& folder) const;

private:
    QSharedPointer<CloudNetBase> client() const;
    opCloudContentReq about(const Item& item) const;
    void runTask(int type, const SpaceDrive& from, const Item& item, const Item& folder) const;
    void send(const QString& path, const CloudNetUploadResponse&) const;
    qint64 receive(const Item& file, const QString& partialPath, qint64 offset) const;

    const int businessType;
    Item top;
};
