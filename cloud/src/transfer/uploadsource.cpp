#include "transfer/uploadsource.h"

namespace {
// Without the volume, whose number may be another one after the next start of the system.
QString textOf(const FileStamp& stamp) {
    return QString("%1 %2 %3").arg(stamp.fileId).arg(stamp.size).arg(stamp.modifiedNs);
}
}  // namespace

void keepUploadSource(CloudFile& task, const FileStamp& stamp) {
    task.setlocalStamp(stamp.exists() ? textOf(stamp) : QString());
}

bool isUploadSource(const CloudFile& task, const FileStamp& stamp) {
    return stamp.exists() && task.getlocalStamp() == textOf(stamp);
}
