#include "base/files/freelocalname.h"

#include "base/files/cxfileinfo.h"

QString freeLocalName(const QString& wanted, int place, const std::function<bool(const QString&)>& isTaken) {
    constexpr int MostNumberedNames = 99999;
    QString name = wanted;
    for (int number = 1; number <= MostNumberedNames && isTaken(safeLocalName(name)); ++number)
        name = QString(wanted).insert(place < 0 ? wanted.size() : place, QString(" (%1)").arg(number));
    return name;
}
