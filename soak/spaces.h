#pragma once
// The places at the service where a user's files lie, and how a host's pages name them.

#include "expected.h"
#include "net/businesstype.h"
#include "service/cloud.h"

// The part of the library that transfers files to a space.
enum Entry { DiskEntry, MountedEntry, ClassicEntry };

struct Space {
    const char* name;  // rows of `Spaces` with the same name lead to the same files
    BusinessType type;
    Entry entry;
    int platform;  // family, group: 1 if files are uploaded by the PDS API, 0 if by the classic one
    int share;     // percentage of the requests that go there
    bool isShared() const { return isSharedSpace(type); }
    // True if a changed file may be uploaded beside its old version. By the classic API and on the mounted drive,
    // uploads replace no file.
    bool keepsBoth() const { return entry != DiskEntry || (isShared() && platform == 0); }
};
extern const QVector<Space> Spaces;

// All spaces of the accounts, with what is expected there. If two rows of `Spaces` lead to the same files, they share a
// shelf.
class Shelves {
public:
    struct Shelf {
        QString name;
        Drive drive;
        Expected expected;
    };

    Shelves(Cloud& service, const QStringList& accounts);
    Shelf& of(const Space& space, const QString& account);
    std::vector<Shelf>& all() { return m_shelves; }

    // How requests name a space and a path in it.
    QString spaceId(const Space& space) const;  // empty, except for families and groups
    QString serverPath(const Space& space, const Drive& drive, const QString& path) const;

private:
    Cloud& m_service;
    std::vector<Shelf> m_shelves;
};
