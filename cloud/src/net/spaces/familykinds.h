#pragma once
// The numbers by which the host and the service tell a family's folders, albums and music apart.
#include <QString>

namespace family {

// The host's numbers (catalogType in requests, type in records) for albums and music, which need special treatment.
enum Kind { Albums = 111, Album = 112, Music = 113, MusicFile = 300, AlbumFile = 110 };

struct CatalogKind {
    int catalogType;       // the service's number, as "catalogType" in requests
    int operationType;     // its other number, for requests that copy files or start a task
    const char* rootPath;  // the path of the service's folder for such files, or empty
};
const CatalogKind& catalogKind(int kind);

// The path of the fixed folder that holds all photo albums.
extern const QString AlbumRoot;

}  // namespace family
