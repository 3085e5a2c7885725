#pragma once
// What a transfer leaves on the disk when it is given up.
#include "base/records/cloudfilebase.h"

// Removes it only if its name is exactly the one that the download gives it: any other file is the person's
// own.
void removePartialFile(const CloudFileBase& download);
// Where the bytes of such files stood, with the addresses that they went to. Whoever still works on one does
// the same at his end.
void forgetSlicesLater(const QVector<CloudFileBasePtr>& files);
// Of those that were stopped, if the process ended before this was done. Others may have gone on with the same file.
void removeForgottenPartialFiles(const QVector<CloudFileBasePtr>& all);
