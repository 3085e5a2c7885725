#pragma once
// The numbers by which the host and the service tell a family's folders, albums and music apart.
#include <QString>

namespace family {

// The host's numbers (catalogType in requests, type in records) for albums and music.
enum Kind { Albums = 111, Album = 112, Music = 113, MusicFile = 300, AlbumFile = 110 };

struct CatalogKind {
    int catalogType;       // the service's number, as "catalogType" in requests
    int operationType;     // another number, for requests that copy files or start a background task
    const char* rootPath;  // path of the service's fixed folder for this kind of files, or empty
};
const CatalogKind& catalogKind(int kind);

// The path of the fixed folder that holds all photo albums.
extern const QString AlbumRoot;

}  // namespace family
