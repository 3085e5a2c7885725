#pragma once
// Pages of a folder's listing. The PDS API goes from page to page by cursors, which a page of the host doesn't have.
#include <QList>

#include "base/records/cloudfilebase.h"
#include "base/records/requests.h"

// Blocks for its requests. Total: how many there are in all of the folder. Any thread.
qint64 listByPds(const H5fileListParam& request, QList<CloudFileBasePtr>& nodes, int& total);
