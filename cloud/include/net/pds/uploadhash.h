#pragma once
// The size of the parts in which a file is uploaded. CloudNetPDSBase::makeUploadSlice plans them.
#include <QtGlobal>

#include "base/api.h"

namespace pds {

// Bytes of every part but the last: the setting UPLOADSLICESIZE within 5 to 100 MiB, or more for a file that
// would have over 4000 parts. Always whole blocks of the hash.
CLOUD_API qint64 uploadSliceSize(qint64 fileSize);

}  // namespace pds
