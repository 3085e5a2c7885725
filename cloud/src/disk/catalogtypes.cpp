#include "disk/catalogtypes.h"

#include "net/businesstype.h"

int getCloudFileBaseType(int catalogType, int businessType, bool isFile) {
    const int kind = catalogType == 113 ? 1 : catalogType;
    if (kind >= 1 && kind <= 4) return (isFile ? 299 : 112) + kind;
    if (businessType == FamilyAlbumSpace) return isFile ? 110 : 112;
    return isFile ? 106 : 0;
}

int getH5CatalogType(int baseType) {
    if (baseType >= 1 && baseType <= 4) return baseType;
    if (baseType >= 113 && baseType <= 116) return baseType - 112;
    if (baseType >= 300 && baseType <= 303) return baseType - 299;
    return 0;
}
