/*
 * Draws random names, sizes and folders, and writes files whose bytes follow from a seed.
 * madeUpFolder() creates nothing on the disk, but returns a list of items to be made in its order.
 * The same size and seed give the same bytes, which is how two items get equal contents. A file
 * that can't be written ends in a Failure.
 */
#include "files.h"

#include <QFile>
#include <QVector>

#include "failure.h"

static const QStringList Words{
    "notes",           "Übersicht", "照片",   "отчёт",      "สวัสดี",   "مستند", "עברית",    "a b  c",
    "e\u0301te\u0301", "ß.tar.gz",  "🎈",      "ひらがな",   "한국어", "UPPER", "'quoted'", "100%",
    "a&b=c",           "#1",        "+plus+", "semi;colon", ".env"};

// No word may have a digit right after a "%", because the second arg() would take that for a place
// marker.
QString madeUpName(Random& random, int number) { return QString("%1 %2").arg(random.of(Words)).arg(number); }

QString twinOf(Random& random, const QString& path) {
    const int begin = path.lastIndexOf('/', -2) + 1;  // the path of a folder ends in "/"
    const QString name = path.mid(begin);
    QStringList others{name.toUpper(), name.normalized(QString::NormalizationForm_C),
                       name.normalized(QString::NormalizationForm_D)};
    others.removeAll(name);
    return others.isEmpty() ? QString() : path.left(begin) + random.of(others);
}

qint64 madeUpSize(Random& random) {
    const int kind = random.below(1000);
    if (kind < 80) return 0;
    if (kind < 750) return random.between(1, 20'000);
    if (kind < 960) return random.between(20'000, 1 << 20);
    if (kind < 998) return random.between(1 << 20, 20 << 20);
    return random.between(20 << 20, 90 << 20);
}

void writeText(const QString& path, const QByteArray& text) {
    QFile file(path);
    // The write is buffered, so a full disk may not show before flush().
    if (!file.open(QFile::WriteOnly) || file.write(text) != text.size() || !file.flush())
        throw Failure{"can't write " + path};
}

void writeFile(const QString& path, qint64 size, quint64 seed, const QString& beside) {
    QFile file(beside);
    if (!file.open(QFile::WriteOnly)) throw Failure{"can't write " + path};
    constexpr qint64 Solid = 200 << 20;  // larger files have holes
    std::mt19937_64 random(seed);
    QByteArray block(1 << 20, Qt::Uninitialized);
    for (qint64 at = 0; at < size; at += block.size()) {
        const qint64 length = qMin<qint64>(block.size(), size - at);
        // About one block in 50 is written, and seek() passes over the others. A file of 1 GiB
        // gets about 20 of its 1024 blocks.
        if (size > Solid && random() % 50) continue;
        // The last word may go past `length`, but not past the block, whose size is a multiple of
        // 8. For example, 4711 bytes take 589 words, which are 4712 bytes.
        for (qint64 word = 0; word < length; word += 8) {
            const quint64 value = random();
            memcpy(block.data() + word, &value, 8);
        }
        if (!file.seek(at) || file.write(block.constData(), length) != length) throw Failure{"can't write " + path};
    }
    // If the last blocks were skipped, the file is still too short here.
    if (!file.resize(size)) throw Failure{"can't write " + path};
    file.close();
    // QFile::rename() would refuse to replace an existing file. The file is closed first, so that
    // no bytes are left in the buffer when it appears at `path`.
    if (rename(QFile::encodeName(beside).constData(), QFile::encodeName(path).constData()) != 0)
        throw Failure{"can't place " + path};
}

QVector<MadeUpItem> madeUpFolder(Random& random, bool isHuge) {
    const int files = isHuge ? random.between(800, 3000) : random.percent(10) ? 0 : random.between(1, 60);
    QStringList folders{""};
    QVector<MadeUpItem> items;
    // A folder is listed after its parent, so the list can be created in order. Folders have
    // numbers below 100 and files have higher ones, which keeps their names apart.
    for (int i = random.below(12); i > 0; --i) {
        const QString folder = random.of(folders) + madeUpName(random, i) + '/';
        if (folder.count('/') > 5) continue;
        folders.append(folder);
        items.append({folder, -1, 0});
    }
    for (int i = 0; i < files; ++i)
        items.append({random.of(folders) + madeUpName(random, 100 + i),
                      isHuge ? random.below(3000) : madeUpSize(random), random.number()});
    if (random.percent(30))  // equal contents under names that are nearly the same
        for (const char* const year : {"2024", "2025"})
            items.append({random.of(folders) + QString("Budget (%1).txt").arg(year), 4711, quint64(files)});
    for (int left = items.isEmpty() ? 0 : random.below(3); left > 0; --left) {
        // Must be a copy, since append() may move the list's memory.
        const MadeUpItem original = random.of(items);
        const QString twin = twinOf(random, original.path);
        if (twin.isEmpty()) continue;
        items.append({twin, original.size, random.number()});
        // No other name has the number 0. If `original` is a twin itself, `twin` is a folder that has items already.
        if (original.size < 0) items.append({twin + madeUpName(random, 0), 100, random.number()});
    }
    return items;
}
