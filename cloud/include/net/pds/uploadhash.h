#pragma once
// The size of the parts in which a file is uploaded. CloudNetPDSBase::makeUploadSlice plans them.
#include <QtGlobal>

#include "base/api.h"

namespace pds {

// Returns the size of every part but the last, in bytes. The setting UPLOADSLICESIZE chooses it, between 5 and 100 MiB.
// A file that would then have more than 4000 parts gets larger ones. The size is always a multiple of
// ChainedHash::BlockSize.
CLOUD_API qint64 uploadSliceSize(qint64 fileSize);

}  // namespace pds
