#pragma once
// Where a person's files lie at the service, and how a host's pages name these places.

#include "expected.h"
#include "net/businesstype.h"
#include "service/cloud.h"

// By which of the library's façades a space is reached.
enum Entry { DiskEntry, MountedEntry, ClassicEntry };

struct Space {
    const char* name;  // of a family or a group its own; two entries may lead to one
    BusinessType type;
    Entry entry;
    int platform;  // of a family or a group
    int share;     // of the requests, in per cent
    bool isShared() const { return isSharedSpace(type); }
    // Has a file as soon as its last byte is there: what is changed then comes to stand beside it.
    bool keepsBoth() const { return entry != DiskEntry || (isShared() && platform == 0); }
};
extern const QVector<Space> Spaces;

// All spaces of the accounts, with what is expected there. Two entries may lead to the same.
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

    // What a request names them by.
    QString spaceId(const Space& space) const;  // empty for the account's own ones
    QString serverPath(const Space& space, const Drive& drive, const QString& path) const;

private:
    Cloud& m_service;
    std::vector<Shelf> m_shelves;
};
