#include "platform/sharedmemory.h"

#include <sys/stat.h>
#include <unistd.h>

#include <QCryptographicHash>
#include <QFile>

namespace {
// Everybody may write to /dev/shm, so a folder that somebody else put there in advance must not be used.
bool belongsToThisUserAlone(const char* folder) {
    struct stat facts {};
    return lstat(folder, &facts) == 0 && S_ISDIR(facts.st_mode) && facts.st_uid == geteuid() &&
           (facts.st_mode & (S_IRWXG | S_IRWXO)) == 0;
}

QByteArray asFileName(const QString& name) {
    constexpr int longestName = 150;
    const QByteArray encoded = name.toUtf8().toPercentEncoding();
    return encoded.size() <= longestName
               ? encoded
               : QCryptographicHash::hash(encoded, QCryptographicHash::Sha256).toHex();
}
}  // namespace

QString sharedMemoryPath(const QString& kind, const QString& name) {
    const QByteArray folder = "/dev/shm/cloudcore-" + QByteArray::number(geteuid());
    mkdir(folder.constData(), S_IRWXU);
    if (!belongsToThisUserAlone(folder.constData())) return {};
    return QFile::decodeName(folder) + '/' + kind + '-' + asFileName(name);
}
