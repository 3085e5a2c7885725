#pragma once
// The mounted drive can't be asked for a name: who looks for something goes through the folder's list, newest first.
#include <functional>

#include "net/pds/cloudnetpdsbase.h"

constexpr int AllPages = -1;
// The first one that fits, or null. Not 0: nobody knows.
qint64 findInFolder(CloudNetPDSBase& client, const QString& folder, int mostPages,
                    const std::function<bool(const CloudFileBase&)>& fits, QSharedPointer<CloudFileBase>& found);
