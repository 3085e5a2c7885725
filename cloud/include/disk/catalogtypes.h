#pragma once
// The kind of a file or folder, as records carry it, from the one that pages use, and back.

int getCloudFileBaseType(int catalogType, int businessType, bool isFile);
int getH5CatalogType(int baseType);
