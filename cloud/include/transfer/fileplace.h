#pragma once
// Gives downloaded files their final names, after all their bytes have arrived and were checked. Only this last step of
// a download can replace an existing file.
//
// If a file of the same user has the wanted name already, there are three cases:
// - It is replaced if the download has the right to (DownloadInProgress::setReplaceable): the library has downloaded it
//   and nobody has changed it since, or the user has chosen to replace it.
// - If it has the same content, it stays, and the download counts as done.
// - Otherwise it stays, and the new file gets a number in its name.
//
// If a file is replaced, the new one gets the old one's permissions, so that a private file stays private.
#include "transfer/downloadinprogress.h"

struct FilePlace {
    // A TransferResult::Code. Failures:
    // - MoveFailed: another program has locked the file to be replaced, or the disk refuses the new name. The partial
    //   file is complete, so only this step has to be tried again.
    // - DiskWriteFailed: everything has to be downloaded again.
    // - StopRequested: the user has stopped the download, and the partial file was deleted.
    // - Failed: the partial file is no longer in its place.
    // - FileInUse, NoRoomForFile: the content was in memory (DownloadInProgress::takeWhole()) and can't be written.
    int code;
    QString path;  // the final path after a success
    // The stamp of the file at `path`. If another program has changed a downloaded file while it got its name, this is
    // the stamp from before the change, so that the change is noticed later.
    FileStamp stamp;
    bool wasThere = false;  // True: a file with the same content was there already, and was kept
};

// A download that has passed DownloadInProgress::check(), and the path that it should get.
struct CheckedFile {
    DownloadInProgress* file;
    QString wanted;
};
// Gives many files their final names together, which is faster than one by one. Tries each file only once; placeOne()
// tries again after MoveFailed.
CLOUD_API QVector<FilePlace> placeAll(const QVector<CheckedFile>& files);
CLOUD_API FilePlace placeOne(DownloadInProgress& file, const QString& wanted);
