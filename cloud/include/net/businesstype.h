#pragma once
// The spaces of the service, as tasks and clients carry them: the user's own disk, groups and families that
// several users share, a family's photo albums, the safe box with its own password, the mounted drive. From 10
// on they mean the same spaces on the PDS API. An account's own files: PersonalPds with
// CloudNetFactory::pdsCreate, PersonalSpace with create, for what only the classic API can (renaming).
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
// Spaces that people share; their uploads go by the account's "group" route.
inline bool isSharedSpace(int type) { return type == GroupSpace || isFamilySpace(type); }
