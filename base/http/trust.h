#pragma once
// A PEM file with certificates that are trusted in addition to the system's, for example for a service of your own. It
// applies to requests and to the transfer engine's sockets, as soon as they open a new connection.
#include <QString>

#include "base/api.h"

CLOUD_API void setExtraCaFile(const QString& path);
CLOUD_API QString extraCaFile();
