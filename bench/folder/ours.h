#pragma once
#include <QStringList>

// The library as a host has it. The data folder's service.json says where the service is.
//     put DATA FOLDER TRANSFERS [FAMILY]   the folder goes up, below the root of the disk or of the family
//     get DATA FOLDER TRANSFERS [FAMILY]   the service's folder "files" comes down into FOLDER
int transferFolder(const QStringList& words);
