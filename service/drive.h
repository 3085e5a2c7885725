#pragma once
// The files of one space, as a test sees them. A handle: valid as long as its service.
#include <QByteArray>
#include <QString>
#include <map>
#include <memory>
#include <string>

namespace cloudservice {
class Content;
class Space;
class Store;
}  // namespace cloudservice

// What lies where: for a file its size and SHA-1, for a folder (its path ends in "/") nothing. Two trees
// compare with ==, whether they come from a service or from a local folder.
using FileTree = std::map<std::string, std::string>;
FileTree localTree(const QString& folder);
std::string localContent(const QString& path);  // what a tree says of this file

class Drive {
public:
    Drive(cloudservice::Space& space, cloudservice::Store& store) : space(space), store(store) {}

    // Folders on the way are made; a file that is there gets the new bytes and keeps the old as a revision.
    void put(const QString& path, const QByteArray& bytes);
    void put(const QString& path, qint64 size, quint64 seed = 1);  // made up while they are read
    void put(const QString& path, const std::shared_ptr<const cloudservice::Content>& content);
    void makeFolder(const QString& path);
    void remove(const QString& path);                       // for good
    void trash(const QString& path);                        // into the recycle bin
    void move(const QString& path, const QString& folder);  // which is made
    // A name that the service wouldn't take from a client: what a dishonest one may tell.
    void misname(const QString& path, const QString& name);
    // What the service's audit says of a file: 3 keeps everybody from having it.
    void setAudit(const QString& path, int result);
    void makeOlder(const QString& path, qint64 seconds);  // as if it had come into being that much earlier

    bool has(const QString& path) const;
    QByteArray read(const QString& path) const;  // empty when there is no such file
    QString id(const QString& path) const;
    std::string former(
        const QString& path) const;  // what a tree has said of it before the last new bytes; empty: nothing
    FileTree tree() const;

private:
    cloudservice::Space& space;
    cloudservice::Store& store;
};
