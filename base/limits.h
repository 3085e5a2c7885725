#pragma once
// Limits for numbers, sizes and lengths that several parts of the library share.
#include <QtGlobal>

namespace limits {

// How many downloads an account's list may contain, and how many uploads. Finished transfers and failed uploads don't
// count. With the highest VIP level, twice as many uploads are allowed.
constexpr int MostTransfers = 50000;
constexpr int HighestVipLevel = 3;
constexpr int mostUploads(int vipLevel) { return vipLevel == HighestVipLevel ? 2 * MostTransfers : MostTransfers; }

// Files of at least these sizes can be transferred in slices. Smaller uploads can be announced to the service together:
// many files by one request.
constexpr qint64 SmallestSlicedUpload = 5 << 20;
constexpr qint64 SmallestSlicedDownload = 34 << 20;
// How many larger files are transferred at a time has a limit of its own (base/async/turns.h).
constexpr qint64 LargestSmallFile = 5 << 20;

constexpr int MostFolderLevels = 17;  // how deep folders can be nested at the service
constexpr int LongestName = 255;      // of a file or folder at the service, in characters
constexpr int LongestLocalPath = 32766;

}  // namespace limits
