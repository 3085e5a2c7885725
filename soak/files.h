#pragma once
// Files as people have them: many small ones, few large ones, some with holes, names in all scripts.
#include <QString>
#include <QVector>

#include "random.h"

QString madeUpName(Random& random, int number);  // the number keeps it apart from all others
// Tells the last name's letters apart only by case, or by how they are composed. Empty when they know neither.
QString twinOf(Random& random, const QString& path);
qint64 madeUpSize(Random& random);

void writeText(const QString& path, const QByteArray& text);
// In one step: whoever reads it sees the old or the new bytes. They are gathered beside it, on the same disk, where no
// scan finds them.
void writeFile(const QString& path, qint64 size, quint64 seed, const QString& beside = "new");

// What lies below a folder, by its path within it: a size for a file, -1 for an empty folder.
struct MadeUpItem {
    QString path;
    qint64 size;
    quint64 seed;
};
QVector<MadeUpItem> madeUpFolder(Random& random, bool isHuge);
