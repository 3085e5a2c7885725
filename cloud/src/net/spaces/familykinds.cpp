#include "familykinds.h"

namespace family {

const QString AlbumRoot = QStringLiteral("00019700101000000001/00019700101000000085");

const CatalogKind& catalogKind(int kind) {
    static const CatalogKind music{2, 1001, "00019700101000000202/00019700101000000214"};
    static const CatalogKind second{5, 1005, "00019700101000000202/00019700101000000223"};
    static const CatalogKind third{6, 1006, ""}, fourth{4, 1004, ""};
    static const CatalogKind photos{1, 1000, "00019700101000000001/00019700101000000085"};
    static const CatalogKind folders{3, 1002, "00019700101000000202/00019700101000000212"};
    switch (kind) {
        case 1:
        case Music:
        case MusicFile: return music;
        case 2: return second;
        case 3: return third;
        case 4: return fourth;
        case 5:
        case AlbumFile:
        case Album: return photos;
        default: return folders;
    }
}

}  // namespace family
