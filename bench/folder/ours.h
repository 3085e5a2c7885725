#pragma once
#include <QStringList>

// The library as a host has it. The data folder's service.json says where the service is.
//     put DATA FOLDER TRANSFERS       the folder goes up, below the root
//     get DATA FOLDER TRANSFERS SID   the service's folder of this id comes down into FOLDER
int transferFolder(const QStringList& words);
