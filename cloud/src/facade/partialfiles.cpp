#include "partialfiles.h"

#include <QFileInfo>

#include "base/files/cxfileinfo.h"

void removePartialFile(const CloudFileBase& download) {
    const QString sid = download.getsid(), path = download.getlocalPath();
    if (sid.isEmpty() || !path.endsWith(".CloudDownload")) return;
    if (QFileInfo(path).fileName() == safeLocalName(sid + ".CloudDownload")) CXFileInfo::CXRemoveFile(path);
}
