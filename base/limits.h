#pragma once
// How many and how large. Whoever tells a full list, or a small file from a large one, asks here.
#include <QtGlobal>

namespace limits {

// Transfers of one direction in an account's lists.
constexpr int MostTransfers = 50000;
constexpr int HighestVipLevel = 3;
constexpr int mostUploads(int vipLevel) { return vipLevel == HighestVipLevel ? 2 * MostTransfers : MostTransfers; }

// From here on a file goes in slices. Smaller uploads may be announced together with others.
constexpr qint64 SmallestSlicedUpload = 5 << 20;
constexpr qint64 SmallestSlicedDownload = 34 << 20;
constexpr qint64 LargestFreeFile = 5 << 20;  // larger ones count against how many a person may transfer at a time

constexpr int MostFolderLevels = 17;  // one below the other at the service
constexpr int LongestName = 255;      // of the service, in characters
constexpr int LongestLocalPath = 32766;

}  // namespace limits
