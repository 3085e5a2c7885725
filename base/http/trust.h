#pragma once
// A PEM file with certificates that are trusted in addition to the system's, for example for a service of your own. A
// change applies to connections that are opened later.
#include <QString>

#include "base/api.h"

CLOUD_API void setExtraCaFile(const QString& path);
CLOUD_API QString extraCaFile();
