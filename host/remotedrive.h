#pragma once
// The account's personal disk, by the paths that a user names: "/Holiday/Beach.jpg", with or without the
// first slash. One thread uses it. What can't be done throws a Failure.
#include "base/records/cloudfile.h"
#include "base/records/cloudfolder.h"
#include "net/pds/cloudnetpdsbase.h"

class RemoteDrive {
public:
    using Item = CloudFileBasePtr;  // a CloudFolder or a CloudFile

    explicit RemoteDrive(const QString& account) : account(account) {}
    // A client serves one call or one transfer.
    QSharedPointer<CloudNetPDSBase> client() const;

    Item find(const QString& path) const;
    Item findFolder(const QString& path) const;
    Item child(const Item& folder, const QString& name) const;  // null: there is none
    QVector<Item> list(const Item& folder) const;               // folders first, each kind by name

    // The one that is there, or a new one.
    Item makeFolder(const Item& parent, const QString& name) const;
    Item makeFolders(const QString& path) const;
    // Into a folder, or to a new name; never onto something that is there.
    void move(const QString& from, const QString& to) const;
    void throwAway(const QString& path) const;  // into the recycle bin

    static bool isFolder(const Item& item) { return item->nodeType == NodeFolder; }
    static bool isRoot(const Item& item);

private:
    Item lookUp(const QString& path) const;  // null: there is none
    QVector<Item> page(const Item& folder, QString& cursor) const;
    void waitFor(const QString& taskId, const QString& about) const;
    void rename(const Item& item, const QString& name) const;

    const QString account;
};
