#pragma once
// Which certificates are trusted beside the system's own: one PEM file, for a service of one's own. Holds for
// requests and for the transfer engine's sockets. Read for each new connection.
#include <QString>

#include "base/api.h"

CLOUD_API void setExtraCaFile(const QString& path);
CLOUD_API QString extraCaFile();
