#pragma once
// Convert the type of a file or folder: from the numbers of pages to those of records, and back.

int getCloudFileBaseType(int catalogType, int businessType, bool isFile);
int getH5CatalogType(int baseType);
