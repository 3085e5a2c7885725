#pragma once
#include <QStringList>

// Transfers a folder with the library, as a host does. `words` are:
//     put DATA FOLDER TRANSFERS [PLACE]   uploads FOLDER into the service's root folder
//     get DATA FOLDER TRANSFERS [PLACE]   downloads the service's folder "files" into FOLDER
// DATA is the library's data folder, whose file service.json has the service's addresses. TRANSFERS is how many files
// may be transferred at the same time. PLACE is "mount", "classic" or the id of a family. Without it the personal disk
// is used.
int transferFolder(const QStringList& words);
