#pragma once
// A client that uploads a file in parts also sends a hash state for each part: the inner state of the hash function
// after all bytes before the part. hashWithStates() checks these states while it hashes the file.
#include <QMap>
#include <QVector>

#include "service/files/content.h"

namespace cloudservice {

using HashStates = QMap<qint64, QVector<quint32>>;  // part's offset -> hash state of all bytes before it

// Returns the file's hash in upper-case hexadecimal, or an empty text if one of `states` is wrong or the bytes can't be
// read.
QByteArray hashWithStates(const Content& content, Digest kind, const HashStates& states);

}  // namespace cloudservice
