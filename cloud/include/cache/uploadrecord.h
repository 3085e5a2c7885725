#pragma once
#include <QFileInfo>

#include "base/records/cloudfilebase.h"

// The record of a file or folder that is to go up, with what the disk says of it; it waits. Its maker adds the rest.
CloudFileBasePtr newUpload(const QFileInfo& local, int accountId);
