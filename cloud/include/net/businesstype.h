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

// The user's own spaces. ICloudDisk always transfers their files by the PDS API. Classic requests name their items by
// ids, those of other spaces mostly by paths.
inline bool isOwnSpace(int type) { return type == PersonalSpace || type == SafeBoxSpace; }
// Spaces where one request of ICloudDisk can serve many files: to create small ones, to get the addresses of small
// downloads, and to report uploads as complete.
inline bool isBatchedSpace(int type) { return isOwnSpace(type); }
inline bool isSafeBoxSpace(int type) { return type == SafeBoxSpace || type == SafeBoxPds; }
inline bool isFamilySpace(int type) { return type == FamilySpace || type == FamilyAlbumSpace; }
// Spaces that several users share. Uploads to them by the PDS API take the account's "group" route.
inline bool isSharedSpace(int type) { return type == GroupSpace || isFamilySpace(type); }
