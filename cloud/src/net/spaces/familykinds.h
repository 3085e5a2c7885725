#pragma once
// How the family service numbers the parts of a family.
#include <QString>

namespace family {

// Kinds of the host's catalogues that are treated in a way of their own.
enum Kind { Albums = 111, Album = 112, Music = 113, MusicFile = 300, AlbumFile = 110 };

struct CatalogKind {
    int catalogType;       // in requests about its files
    int operationType;     // as source or destination of copies
    const char* rootPath;  // ids of the fixed catalogues above it; empty when there are none
};
const CatalogKind& catalogKind(int kind);

// The fixed catalogue above all photo albums.
extern const QString AlbumRoot;

}  // namespace family
