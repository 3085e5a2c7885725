#pragma once
#include <QStringList>

// The library as a host has it. The data folder's service.json says where the service is.
//     put DATA FOLDER TRANSFERS [PLACE]   the folder goes up, below the root
//     get DATA FOLDER TRANSFERS [PLACE]   the service's folder "files" comes down into FOLDER
// The place is "mount", "classic" or the id of a family; without one it is the disk.
int transferFolder(const QStringList& words);
