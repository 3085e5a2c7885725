#pragma once
// The versions that the service keeps of a file.
#include "host/host.h"

void showVersions(Host& host, const QStringList& arguments);    // PATH
void restoreVersion(Host& host, const QStringList& arguments);  // PATH VERSION
