/*
 * Finds an unused local name by adding numbers, and tells whether a path has the same case as the
 * name on the disk.
 */
#include "base/files/freelocalname.h"

#include <QDir>
#include <QFileInfo>

#include "base/files/cxfileinfo.h"
#include "base/records/cloudfilebase.h"

QString freeLocalName(const QString& wanted, int nodeType, const std::function<bool(const QString&)>& isTaken) {
    constexpr int MostNumberedNames = 99999;
    // A dot at the very start, as in ".profile", doesn't begin an extension either. Only the last
    // dot counts: "a.tar.gz" becomes "a.tar (1).gz".
    const int dot = nodeType == NodeFolder ? -1 : wanted.lastIndexOf('.'), place = dot > 0 ? dot : wanted.size();
    QString name = wanted;
    for (int number = 1; number <= MostNumberedNames && isTaken(safeLocalName(name)); ++number)
        name = QString(wanted).insert(place, QString(" (%1)").arg(number));
    return name;
}

bool hasThisName(const QString& path) {
    NamesInFolders known;
    return hasThisName(path, known);
}

bool hasThisName(const QString& path, NamesInFolders& known) {
    const int slash = path.lastIndexOf('/');
    const QString folder = path.left(slash + 1), name = path.mid(slash + 1);
    QString other = name;
    for (QChar& letter : other) letter = letter.isUpper() ? letter.toLower() : letter.toUpper();
    // If the name with swapped case leads nowhere, the folder needn't be listed.
    if (other == name || !QFileInfo::exists(folder + other)) return true;
    auto names = known.find(folder);
    if (names == known.end()) {
        // Without Hidden, names that begin with a dot would be missing.
        const QStringList all = QDir(folder).entryList(QDir::AllEntries | QDir::Hidden | QDir::System);
        names = known.insert(folder, QSet<QString>(all.begin(), all.end()));
    }
    return names->contains(name);
}
