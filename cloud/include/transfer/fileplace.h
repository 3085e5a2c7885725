#pragma once
// Gives downloads their names once all their bytes are there and right. Nothing else does, and nothing else replaces a file.
//
// A file gives way only if it can be shown that it is ours and as we left it, or that a person has chosen it: that is the right
// which the download was given (setReplaceable). What else has the name stays, and the new file gets a number; or the old one
// counts as arrived, if it has the same content. Nobody reads what replaces a private file who couldn't read that one.
#include "transfer/downloadinprogress.h"

struct FilePlace {
    int code;               // MoveFailed: another program works on what would be replaced, or the disk takes no name
    QString path;           // where it stands then,
    FileStamp stamp;        // and as what: whoever saves it a moment later has another file
    bool wasThere = false;  // the same content, and it has stayed as it was
};

// Both come after check(). After DiskWriteFailed nothing is left of a download. After any other failure it stays complete, so
// that another try has only this step to do; what came whole and found no file to go into has FileInUse or NoRoomForFile, or
// StopRequested.
struct CheckedFile {
    DownloadInProgress* file;
    QString wanted;
};
CLOUD_API QVector<FilePlace> placeAll(const QVector<CheckedFile>& files);  // the disk takes them together; one try each
CLOUD_API FilePlace placeOne(DownloadInProgress& file, const QString& wanted);
