#pragma once
// Files as a whole, for tests of any room, and bytes to put into them.
#include <gtest/gtest.h>

#include <QDir>

inline void writeFile(const QString& path, const QByteArray& bytes) {  // with the folders above it
    QDir().mkpath(QFileInfo(path).path());
    QFile file(path);
    EXPECT_TRUE(file.open(QIODevice::WriteOnly) && file.write(bytes) == bytes.size()) << path.toStdString();
}

// Empty when there is none.
inline QByteArray readFile(const QString& path) {
    QFile file(path);
    return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
}

// Without a pattern, so that a byte in the wrong place shows.
inline QByteArray noise(qint64 size, quint32 seed = 1) {
    QByteArray bytes(int(size), Qt::Uninitialized);
    for (char& byte : bytes) byte = char((seed = seed * 1664525 + 1013904223) >> 24);
    return bytes;
}
