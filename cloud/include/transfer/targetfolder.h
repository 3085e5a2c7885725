#pragma once
// What it takes to write small files into a folder: it is there, writable, and on a disk of this machine with room to
// spare. A network may hang, and others would wait for it. Many files of a folder come down in a second, which is how long
// a good answer holds, as long as the folder is there. A file that finds it otherwise asks the disk itself.
#include <QString>

#include "base/api.h"

CLOUD_API bool takesSmallFiles(const QString& folder);

// A person has chosen this folder for downloads: it is made now, and expected to be there from then on. If a disk is mounted
// right there, that is kept: without the disk an ordinary, empty folder remains, and what came into it would lie beneath the
// disk later. Who chooses it again without the disk has given that up; who only opens a document from there hasn't.
void chooseForDownloads(const QString& folder);
bool isWithoutItsDisk(const QString& folder);
