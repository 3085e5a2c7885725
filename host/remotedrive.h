#pragma once
// The files of one space in the cloud. Paths are as the user types them, such as "/Holiday/Beach.jpg", with or without
// the first slash.
//
// Only one thread may use an object. Members throw a Failure if they can't do what they are asked for. Transfers
// themselves are tasks of the library: see host/transfers.h.
//
// To add a kind of space, write a class and a line in host/spaces.cpp.

#include <QMap>
#include <functional>

#include "base/records/cloudfile.h"
#include "base/records/cloudfolder.h"
#include "base/records/requests.h"
#include "host/taskkeeper.h"

class RemoteDrive {
public:
    using Item = CloudFileBasePtr;  // a CloudFolder or a CloudFile
    virtual ~RemoteDrive() = default;

    // The kind of space (net/businesstype.h), and the session of the safe box, which is empty for other spaces.
    const int businessType;
    const QString session;

    Item lookUp(const QString& path, Item* parent = nullptr) const;  // null if nothing has this path
    Item find(const QString& path) const;
    Item findFolder(const QString& path) const;
    Item makeFolders(const QString& path) const;
    // If `to` is an existing folder, moves the item into it. Otherwise `to` becomes the item's path. Throws a Failure
    // if something has the new path already.
    void move(const QString& from, const QString& to) const;

    // ---- What each space does in its own way
    virtual Item root() const = 0;
    virtual QVector<Item> list(const Item& folder) const = 0;
    virtual Item makeFolder(const Item& parent, const QString& name) const = 0;  // or returns the existing one
    virtual void moveInto(const Item& item, const Item& folder) const = 0;
    virtual void rename(const Item& item, const Item& parent, const QString& name) const = 0;
    virtual bool canRename() const { return true; }
    virtual void throwAway(const Item& item) const = 0;  // moves the item into the recycle bin
    // Returns the name that an uploaded file or folder has got in the cloud folder. If its own name was taken there,
    // the service has changed it.
    virtual QString nameAtService(const CloudFileBase& sent, const Item& folder) const;
    virtual QString spaceId() const { return {}; }  // the id of a family or a group; empty for other spaces
    virtual TaskKeeper::Kind keeper() const { return TaskKeeper::Disk; }
    // These make transfer tasks for the files and folders, and return the library's result code.
    virtual int upload(QVector<QString>& paths, const Item& folder) const;
    virtual int download(const QVector<CloudH5DownloadRequest>& requests, const QString& folder) const;

    static bool isFolder(const Item& item) { return item->nodeType == NodeFolder; }
    bool isRoot(const Item& item) const { return item->getsid() == root()->getsid(); }
    // Throws a Failure if the item is a folder with the path `from`, and `to` lies in it.
    static void refuseBelowItself(const Item& item, const QString& from, const QString& to);
    static QString fullPath(const QString& path);  // makes "/Folder/Name" of paths such as "Folder/Name/"

protected:
    explicit RemoteDrive(int businessType, const QString& session = {})
        : businessType(businessType), session(session) {}
    static QString newBatch();
    Item child(const Item& folder, const QString& name) const;  // null if the folder has nothing with this name

    // For APIs that list a folder in numbered pages. A Page function returns the entries of one page, and sets `total`
    // to the number of entries on all pages.
    using Page = std::function<QVector<Item>(const CloudRange& range, int& total)>;
    static QVector<Item> listInPages(const Item& folder, int pageSize, const Page& tell);

    // The service copies and moves in the background. waitForEnd() asks again and again whether it has finished. It
    // doesn't give up at the first failed request, because the service may still be working: a user who repeated the
    // command would have everything twice.
    enum class Progress { Unknown, Running, Ended };
    using Question = std::function<Progress(qint64& result)>;
    static void waitForEnd(const Question& ask, const QString& about);

private:
    // What lookUp() has found in each folder, by the folder's id. The paths of one command often lie in the same
    // folder, and listing a long folder takes time.
    mutable QMap<QString, QVector<Item>> m_seen;
    // Names in the cloud by id. nameAtService() keeps them, so that it doesn't list a folder again for each file in it.
    mutable QHash<QString, QString> m_namesOfSent;
};
