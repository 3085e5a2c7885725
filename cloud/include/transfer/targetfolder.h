#pragma once
// What it takes to write small files into a folder: it is there, writable, and on a solid-state disk with room to
// spare. Many files of a folder come down in a second, which is how long a good answer holds, as long as the folder is
// there. A file that finds it otherwise asks the disk itself.
#include <QString>

#include "base/api.h"

CLOUD_API bool takesSmallFiles(const QString& folder);
