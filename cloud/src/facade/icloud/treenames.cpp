#include "treenames.h"

#include <QObject>

QString freeFolderName(const Tree& tree, int parentId) {
    QString name = QObject::tr("New Folder");
    for (int number = 1; tree.find(parentId, name, false) != Tree::NoNode; ++number)
        name = QObject::tr("new folder(%1)").arg(number);
    return name;
}
