#pragma once
// The files of one space, by the paths that a user names: "/Holiday/Beach.jpg", with or without the first
// slash. One thread uses it. What can't be done throws a Failure.
//
// A new kind of space is a class of its own and a line in host/spaces.cpp.
#include <memory>

#include "base/records/cloudfile.h"
#include "base/records/cloudfolder.h"

class RemoteDrive {
public:
    using Item = CloudFileBasePtr;  // a CloudFolder or a CloudFile
    virtual ~RemoteDrive() = default;

    Item find(const QString& path) const;
    Item findFolder(const QString& path) const;
    Item makeFolders(const QString& path) const;
    // Into a folder, or to a new name; never onto something that is there.
    void move(const QString& from, const QString& to) const;

    // ---- What each space does in its own way
    virtual Item root() const = 0;
    virtual QVector<Item> list(const Item& folder) const = 0;
    virtual Item makeFolder(const Item& parent, const QString& name) const = 0;  // or the one that is there
    virtual void moveInto(const Item& item, const Item& folder) const = 0;
    virtual void rename(const Item& item, const Item& parent, const QString& name) const = 0;
    virtual void throwAway(const Item& item) const = 0;  // into the recycle bin
    // Files and whole folders, with a line for each; they return when all have ended.
    virtual void put(const QStringList& paths, const Item& folder) const = 0;
    virtual void get(const QVector<Item>& items, const QString& folder) const = 0;

    static bool isFolder(const Item& item) { return item->nodeType == NodeFolder; }
    bool isRoot(const Item& item) const { return item->getsid() == root()->getsid(); }

protected:
    Item child(const Item& folder, const QString& name) const;  // null: there is none

private:
    Item lookUp(const QString& path, Item* parent = nullptr) const;  // null: there is none
};
