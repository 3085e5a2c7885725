#pragma once
// A client that sends a file in parts tells the state of the whole file's hash at the start of each. This
// checks them, with the same pass over the file that gives its hash.
#include <QMap>
#include <QVector>

#include "service/files/content.h"

namespace cloudservice {

using HashStates = QMap<qint64, QVector<quint32>>;  // by offset: the words of the state before that byte

// The file's hash in upper-case hex; empty when a state is wrong.
QByteArray hashWithStates(const Content& content, Digest kind, const HashStates& states);

}  // namespace cloudservice
