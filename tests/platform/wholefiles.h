#pragma once
// Writes and reads whole files, and makes bytes for them.
#include <gtest/gtest.h>

#include <QDir>

inline void writeFile(const QString& path, const QByteArray& bytes) {  // creates missing folders
    QDir().mkpath(QFileInfo(path).path());
    QFile file(path);
    EXPECT_TRUE(file.open(QIODevice::WriteOnly) && file.write(bytes) == bytes.size()) << path.toStdString();
}

// Empty if there is no such file.
inline QByteArray readFile(const QString& path) {
    QFile file(path);
    return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
}

// Returns bytes without a pattern, so that a test notices one in the wrong place.
inline QByteArray noise(qint64 size, quint32 seed = 1) {
    QByteArray bytes(int(size), Qt::Uninitialized);
    for (char& byte : bytes) byte = char((seed = seed * 1664525 + 1013904223) >> 24);
    return bytes;
}
