#include "base/files/freelocalname.h"

#include <QDir>
#include <QFileInfo>
#include <algorithm>

#include "base/files/cxfileinfo.h"
#include "base/records/cloudfilebase.h"

static int placeOfNumber(const QString& name, int nodeType) {
    const int dot = nodeType == NodeFolder ? -1 : name.lastIndexOf('.');
    return dot > 0 ? dot : name.size();
}

QString freeLocalName(const QString& wanted, int nodeType, const std::function<bool(const QString&)>& isTaken) {
    constexpr int MostNumberedNames = 99999;
    const int place = placeOfNumber(wanted, nodeType);
    QString name = wanted;
    for (int number = 1; number <= MostNumberedNames && isTaken(safeLocalName(name)); ++number)
        name = QString(wanted).insert(place, QString(" (%1)").arg(number));
    return name;
}

bool isNameOrNumbered(const QString& name, const QString& wanted, int nodeType) {
    if (name == wanted) return true;
    const int place = placeOfNumber(wanted, nodeType), extra = name.size() - wanted.size();
    if (extra < 3 || !name.startsWith(wanted.leftRef(place)) || !name.endsWith(wanted.midRef(place))) return false;
    QString number = name.mid(place, extra);
    if (number.startsWith(' ')) number.remove(0, 1);
    const bool isEnclosed = number.size() > 2 && number.startsWith('(') && number.endsWith(')');
    return isEnclosed && std::all_of(number.cbegin() + 1, number.cend() - 1,
                                     [](QChar letter) { return letter >= '0' && letter <= '9'; });
}

bool hasThisName(const QString& path) {
    const int slash = path.lastIndexOf('/');
    const QString folder = path.left(slash + 1), name = path.mid(slash + 1);
    QString other = name;
    for (QChar& letter : other) letter = letter.isUpper() ? letter.toLower() : letter.toUpper();
    if (other == name || !QFileInfo::exists(folder + other)) return true;
    return QDir(folder).entryList(QDir::AllEntries | QDir::Hidden | QDir::System).contains(name);
}
