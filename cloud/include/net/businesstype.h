#pragma once
// The spaces of the service, as tasks and clients number them.
//
// The numbers from 10 on select the PDS API. For the personal disk, pass PersonalPds to CloudNetFactory::pdsCreate().
// Pass PersonalSpace to CloudNetFactory::create() for the classic tree, and for what only the classic API can do, such
// as renaming.
enum BusinessType {
    PersonalSpace = 0,
    GroupSpace = 1,
    FamilySpace = 2,
    FamilyAlbumSpace = 3,
    SafeBoxSpace = 4,
    PersonalPds = 10,
    GroupPds = 11,
    FamilyPds = 12,
    FamilyAlbumPds = 13,
    SafeBoxPds = 14,
    MountedPds = 15,
};

inline bool isFamilySpace(int type) { return type == FamilySpace || type == FamilyAlbumSpace; }
// Spaces that several users share. Uploads to them by the PDS API take the account's "group" route.
inline bool isSharedSpace(int type) { return type == GroupSpace || isFamilySpace(type); }
