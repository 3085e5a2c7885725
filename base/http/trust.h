#pragma once
// A PEM file with certificates that are trusted in addition to the system's, for example for a service of your own. It
// applies to all requests and transfers that open a new connection afterwards.
#include <QString>

#include "base/api.h"

CLOUD_API void setExtraCaFile(const QString& path);
CLOUD_API QString extraCaFile();
