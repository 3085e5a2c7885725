#pragma once
// The files of one space, by the paths that a user names: "/Holiday/Beach.jpg", with or without the first
// slash. One thread uses it. What can't be done throws a Failure. Files travel as tasks of the library
// (host/transfers.h).
//
// A new kind of space is a class of its own and a line in host/spaces.cpp.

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

    // Which of the account's spaces it is; the session is the safe box's.
    const int businessType;
    const QString session;

    Item lookUp(const QString& path, Item* parent = nullptr) const;  // null: there is none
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
    virtual bool canRename() const { return true; }
    virtual void throwAway(const Item& item) const = 0;  // into the recycle bin
    // What the service calls something that has gone up into this folder; it may have given it another name.
    virtual QString nameAtService(const CloudFileBase& sent, const Item& folder) const;
    virtual QString spaceId() const { return {}; }  // of a family or a group
    virtual TaskKeeper::Kind keeper() const { return TaskKeeper::Disk; }
    // Hand files and folders over to the library, which makes tasks of them. The result is its code.
    virtual int upload(QVector<QString>& paths, const Item& folder) const;
    virtual int download(const QVector<CloudH5DownloadRequest>& requests, const QString& folder) const;

    static bool isFolder(const Item& item) { return item->nodeType == NodeFolder; }
    bool isRoot(const Item& item) const { return item->getsid() == root()->getsid(); }
    static void refuseBelowItself(const Item& item, const QString& from, const QString& to);  // a Failure
    static QString fullPath(const QString& path);  // "/Folder/Name" of what a user may write otherwise

protected:
    explicit RemoteDrive(int businessType, const QString& session = {})
        : businessType(businessType), session(session) {}
    static QString newBatch();
    Item child(const Item& folder, const QString& name) const;  // null: there is none

    // For a service that lists a folder in numbered pages: tells one of them, and how many entries there are in all.
    using Page = std::function<QVector<Item>(const CloudRange& range, int& total)>;
    static QVector<Item> listInPages(const Item& folder, int pageSize, const Page& tell);

    // The service does copies, moves and the like in a task of its own, which others ask after. It goes on while they
    // get no answer; who gave up at once would be told that it failed, do it again and have everything twice.
    enum class Progress { Unknown, Running, Ended };
    using Question = std::function<Progress(qint64& result)>;
    static void waitForEnd(const Question& ask, const QString& about);

private:
    // The folders that lookUp has listed, by id: the names of one command often lie together, and a folder can be long.
    mutable QMap<QString, QVector<Item>> seen;
    // By id: a listing for nameAtService() also tells the names of all others that have arrived by then. There may be thousands.
    mutable QHash<QString, QString> namesOfSent;
};
