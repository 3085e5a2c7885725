#pragma once
// Functions that remove what a transfer leaves behind when it is given up.
#include "base/records/cloudfilebase.h"

// Deletes the download's partial file, but only if it has exactly the name that the download gives it: any other file
// may be the user's own.
void removePartialFile(const CloudFileBase& download);
// Deletes the rows of these files' slices, in the background. On the disk, a worker that still transfers a stopped file
// does the same when it ends.
void forgetSlicesLater(const QVector<CloudFileBasePtr>& files);
// Deletes the partial files of stopped downloads, in case the process ended before that was done. If another download
// now uses the same file, it stays.
void removeForgottenPartialFiles(const QVector<CloudFileBasePtr>& all);
