#pragma once
// Functions that convert the type of a file or folder between the numbers that pages use and those of records.

int getCloudFileBaseType(int catalogType, int businessType, bool isFile);
int getH5CatalogType(int baseType);
