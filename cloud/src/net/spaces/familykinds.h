#pragma once
// The numbers that the host and the service use for the parts of a family.
#include <QString>

namespace family {

// The host's numbers (catalogType in requests, type in records) for albums and music, which need special treatment.
enum Kind { Albums = 111, Album = 112, Music = 113, MusicFile = 300, AlbumFile = 110 };

struct CatalogKind {
    int catalogType;       // the service's number in requests about files and folders
    int operationType;     // the service's number for the source or destination of a copy
    const char* rootPath;  // the path of the fixed folder that holds this part of the family, or empty
};
const CatalogKind& catalogKind(int kind);

// The path of the fixed folder that holds all photo albums.
extern const QString AlbumRoot;

}  // namespace family
