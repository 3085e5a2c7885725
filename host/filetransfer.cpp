#include "host/filetransfer.h"

#include <QCryptographicHash>

#include "base/files/cxfileinfo.h"
#include "base/files/filedigest.h"
#include "base/text/errorcodemanagement.h"
#include "db/clouddiskdb.h"
#include "host/failure.h"
#include "host/interruption.h"
#include "transfer/transferresult.h"

CloudDiskDb& taskDatabase() {
    CloudDiskDb* const database = CloudDiskDb::instance();
    if (!database->isOpen()) {
        throw Failure{
            Failure::BadSettings,
            QStringLiteral("The database in %1 can't be used; the log says why.").arg(DbBase::dataFolder())};
    }
    return *database;
}

QString transferId(const QString& direction, const QString& localPath, const QString& remoteId) {
    const QByteArray transfer = QStringList{direction, localPath, remoteId}.join('\n').toUtf8();
    return QString::fromLatin1(QCryptographicHash::hash(transfer, QCryptographicHash::Md5).toHex().toUpper());
}

bool hasSameContent(const QString& path, const RemoteDrive::Item& item, Progress& progress) {
    const auto file = item.dynamicCast<CloudFile>();
    if (!file || file->getHASH().isEmpty() || getFileSize(path) != file->size) return false;
    FileDigestRequest request;
    request.path = path;
    request.algorithm = file->getcontentHashAlgorithm().compare("sha1", Qt::CaseInsensitive) == 0
                            ? QCryptographicHash::Sha1
                            : QCryptographicHash::Sha256;
    request.stop = isInterrupted;
    request.progress = [&](qint64 done) { progress.read(int(done * 100 / qMax<qint64>(1, file->size))); };
    const FileDigest digest = digestFile(request);
    if (digest.outcome == FileDigest::Stopped) throw Failure::of(net::StopRequested, path);
    return digest.text.compare(file->getHASH(), Qt::CaseInsensitive) == 0;
}

qint64 requestResult(qint64 transferResult) {
    switch (transferResult) {
        case TransferResult::ConnectionCut:
            return TransferResult::NetworkFailure;
        case TransferResult::ServiceFailed:
            return net::Failed;
        default:
            return transferResult;
    }
}

bool isWorthAnotherTry(qint64 result, int tries) {
    constexpr int MostTries = 3;
    return tries < MostTries && result != net::StopRequested &&
           !ErrorCodeManagement::isNoRetryErrorCode(result);
}
