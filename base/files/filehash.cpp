/*
 * Wraps digestFile() for callers that want only the text of a whole file's digest, and turns its
 * byte counts into percentages.
 */
#include "base/files/filehash.h"

#include <QFileInfo>

#include "base/files/filedigest.h"

QString FileHash(const QString& path, QCryptographicHash::Algorithm algorithm, qint64, QString* md5) {
    FileDigestRequest request;
    request.path = path;
    request.algorithm = algorithm;
    request.withMd5 = md5 != nullptr;
    const FileDigest digest = digestFile(request);
    if (md5) *md5 = digest.md5;
    return digest.text;
}

QString FileMd5(const QString& path, const std::function<void(int)>& progress, const std::function<bool()>& stop) {
    constexpr qint64 Step = 4 * 1024 * 1024;
    const qint64 size = QFileInfo(path).size();
    FileDigestRequest request;
    request.path = path;
    request.algorithm = QCryptographicHash::Md5;
    request.stop = stop;
    if (progress) {
        request.progress = [&](qint64 done) {
            // The end is left to the call with 100 below. For 10 MiB, progress() gets 40, 80 and
            // then 100. An empty file never gets to the division, as done < size is false.
            if (done % Step == 0 && done < size) progress(static_cast<int>(done * 100 / size));
        };
    }
    const FileDigest digest = digestFile(request);
    if (progress && digest.outcome == FileDigest::Made) progress(100);
    return digest.text;
}
