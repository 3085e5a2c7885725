#pragma once
// Lists a folder page by page. The host asks for a page by its number. The PDS API only has cursors: with each page it
// returns the cursor of the next one.
#include <QList>

#include "base/records/cloudfilebase.h"
#include "base/records/requests.h"

// Waits for the service's answers. Sets total to the number of entries on all pages. Any thread may call it.
qint64 listByPds(const H5fileListParam& request, QList<CloudFileBasePtr>& nodes, int& total);
