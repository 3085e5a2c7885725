#pragma once
// Generates files like those of real users: many small ones, few large ones, some with holes, names in many scripts.
#include <QString>
#include <QVector>

#include "random.h"

QString madeUpName(Random& random, int number);  // the number makes the name unique
// Returns `path` with its last part in upper case or in another Unicode normalization. Empty if nothing changes.
QString twinOf(Random& random, const QString& path);
qint64 madeUpSize(Random& random);

void writeText(const QString& path, const QByteArray& text);
// Replaces the file in one step: readers see the old bytes or the new ones. The new bytes are first written to the file
// `beside`, which must lie on the same disk.
void writeFile(const QString& path, qint64 size, quint64 seed, const QString& beside = "new");

// An item in a folder, with its path there. The path of a folder ends in "/", and its size is -1.
struct MadeUpItem {
    QString path;
    qint64 size;
    quint64 seed;
};
QVector<MadeUpItem> madeUpFolder(Random& random, bool isHuge);
