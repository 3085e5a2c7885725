#pragma once
// Digests of whole files, read once, in blocks; upper-case hexadecimal. Blocks while it reads.
#include <QCryptographicHash>
#include <QString>

// Empty when the file can't be read. With md5 given, that digest is made in the same pass.
QString FileHash(const QString& path, QCryptographicHash::Algorithm algorithm, qint64 size, QString* md5 = nullptr);
QString FileMd5(const QString& path);
