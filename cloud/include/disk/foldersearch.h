#pragma once
// Goes through a folder's list, newest first: for what the service finds by no request, such as any name on the mounted
// drive.
#include <functional>

#include "net/pds/cloudnetpdsbase.h"

constexpr int AllPages = -1;
// The first one that fits, or null. Not 0: nobody knows.
qint64 findInFolder(CloudNetPDSBase& client, int space, const QString& folder, int mostPages,
                    const std::function<bool(const CloudFileBase&)>& fits, QSharedPointer<CloudFileBase>& found);
