#pragma once
// A client that uploads a file in parts also sends a hash state for each part: the state of the file's hash after all
// bytes before the part. The function below checks these states while it hashes the file.
#include <QMap>
#include <QVector>

#include "service/files/content.h"

namespace cloudservice {

using HashStates = QMap<qint64, QVector<quint32>>;  // by a part's offset: the hash's state there

// Returns the file's hash in upper-case hexadecimal. Returns an empty text if a state is wrong or the bytes can't be
// read.
QByteArray hashWithStates(const Content& content, Digest kind, const HashStates& states);

}  // namespace cloudservice
