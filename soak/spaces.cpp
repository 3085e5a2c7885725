#include "spaces.h"

#include "failure.h"

const QVector<Space> Spaces{
    {"disk", PersonalSpace, DiskEntry, 0, 30},
    {"safe box", SafeBoxSpace, DiskEntry, 0, 7},
    {"Home", FamilySpace, DiskEntry, 1, 10},
    {"Garden", FamilySpace, DiskEntry, 0, 5},
    {"Choir", GroupSpace, DiskEntry, 1, 5},
    {"Hikers", GroupSpace, DiskEntry, 0, 5},
    {"mounted drive", PersonalSpace, MountedEntry, 0, 20},
    {"disk", PersonalSpace, ClassicEntry, 0, 10},
    {"safe box", SafeBoxSpace, ClassicEntry, 0, 3},
    {"Garden", FamilySpace, ClassicEntry, 0, 3},
    {"Hikers", GroupSpace, ClassicEntry, 0, 2},
};

static QString nameOf(const Space& space, const QString& account) {
    return space.isShared() ? space.name : QString("%1 of %2").arg(space.name, account);
}

static Drive open(Cloud& service, const Space& space, const QStringList& accounts, const QString& account) {
    Members members;
    for (const QString& name : accounts) members += Member{name, members.isEmpty() ? Member::Owner : Member::Writer};
    if (space.type == FamilySpace) return service.family(space.name, members);
    if (space.type == GroupSpace) return service.group(space.name, members);
    if (space.type == SafeBoxSpace) return service.safeBox(account);
    return space.entry == MountedEntry ? service.mounted(account) : service.drive(account);
}

Shelves::Shelves(Cloud& service, const QStringList& accounts) : m_service(service) {
    for (const Space& space : Spaces) {
        if (space.entry == ClassicEntry) continue;  // an earlier row with this name leads to the same files
        for (const QString& account : accounts.mid(0, space.isShared() ? 1 : -1))
            m_shelves.push_back({nameOf(space, account), open(service, space, accounts, account), {}});
        if (space.isShared()) service.setPlatform(spaceId(space), space.platform);
    }
}

Shelves::Shelf& Shelves::of(const Space& space, const QString& account) {
    for (Shelf& shelf : m_shelves)
        if (shelf.name == nameOf(space, account)) return shelf;
    throw Failure{"there is no " + nameOf(space, account)};
}

QString Shelves::spaceId(const Space& space) const {
    return space.type == FamilySpace  ? m_service.familyId(space.name)
           : space.type == GroupSpace ? m_service.groupId(space.name)
                                      : QString();
}

// For a family or group, returns the ids of all folders down to this path, with slashes between them. The first ids are
// fixed.
QString Shelves::serverPath(const Space& space, const Drive& drive, const QString& path) const {
    if (!space.isShared()) return {};
    QString text = space.type == FamilySpace ? "00019700101000000202/00019700101000000212"
                                             : "00019700101000000001/00019700101000000216/" + spaceId(space);
    for (int depth = 0; !path.isEmpty() && depth <= path.count('/'); ++depth)
        text += '/' + drive.id(path.section('/', 0, depth));
    return text;
}
