#pragma once
// Gives a test access to the files of one space at the service. Valid as long as the service exists.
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

// The files and folders of a tree by path. The value of a file is its size and SHA-1 as text. The path of a folder ends
// in "/", and its value is empty. So a local folder and one at the service can be compared with ==.
using FileTree = std::map<std::string, std::string>;
FileTree localTree(const QString& folder);
std::string localContent(const QString& path);  // the value that localTree() has for this file

class Drive {
public:
    Drive(cloudservice::Space& space, cloudservice::Store& store) : m_space(space), m_store(store) {}

    // Writes a file and creates missing folders. If the file exists, its old content becomes a revision.
    void put(const QString& path, const QByteArray& bytes);
    void put(const QString& path, qint64 size, quint64 seed = 1);  // generates the bytes; they need no disk space
    void put(const QString& path, const std::shared_ptr<const cloudservice::Content>& content);
    void makeFolder(const QString& path);
    void remove(const QString& path);                       // deletes for good
    void trash(const QString& path);                        // moves into the recycle bin
    void move(const QString& path, const QString& folder);  // creates the folder if it is missing
    // Renames without checking the name. So a test can see what the library does with a dangerous name from the
    // service.
    void misname(const QString& path, const QString& name);
    // Sets the result of the service's check of a file's content. With 3 nobody can download the file.
    void setAudit(const QString& path, int result);
    void makeOlder(const QString& path, qint64 seconds);  // moves its creation and change time back

    bool has(const QString& path) const;
    QByteArray read(const QString& path) const;  // empty when there is no such file
    QString id(const QString& path) const;
    // Returns the value that tree() had for this file before its content was last replaced. Empty if it never was.
    std::string former(const QString& path) const;
    FileTree tree() const;

private:
    cloudservice::Space& m_space;
    cloudservice::Store& m_store;
};
