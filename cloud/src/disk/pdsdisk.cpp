/*
 * Creates the folder for video captures, remembers its id and recognizes the files in it.
 */
#include "disk/pdsdisk.h"

#include <QJsonDocument>

#include "base/log.h"
#include "base/text/redact.h"

// Text that isn't JSON gives an empty object, and so does an array at the top level.
QJsonObject PdsDisk::QstringToJson(const QString& text) {
    const QJsonDocument document = QJsonDocument::fromJson(text.toUtf8());
    if (document.isNull()) CLOUD_LOG(level::debug) << "String NULL" << bodyForLog(text);
    return document.object();
}

qint64 PdsDisk::createVideoCapDir(QString account, QString& folderId) {
    const Client client = clientFor(Q_FUNC_INFO, account);
    if (!client) return net::Failed;
    if (const qint64 code = client->createVideoCaptureCatalog(folderId))
        // Keep the id that is already known: that folder may still exist.
        return code;
    m_videoCapDirId.set(folderId);
    return net::Success;
}

bool PdsDisk::isVideoCapture(const CloudFileBase& file) const {
    const QString folder = m_videoCapDirId.get();
    // While no folder is known, a file without a parent id mustn't count as a capture.
    return !folder.isEmpty() && file.getpsid() == folder;
}
