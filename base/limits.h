#pragma once
// Limits for numbers, sizes and lengths that several parts of the library share.
#include <QtGlobal>

namespace limits {

// How many downloads an account's list takes, and how many uploads. The highest VIP level may upload twice as many.
constexpr int MostTransfers = 50000;
constexpr int HighestVipLevel = 3;
constexpr int mostUploads(int vipLevel) { return vipLevel == HighestVipLevel ? 2 * MostTransfers : MostTransfers; }

// Files of at least these sizes can be transferred in slices. Smaller uploads can be created at the service many at a
// time, with one request.
constexpr qint64 SmallestSlicedUpload = 5 << 20;
constexpr qint64 SmallestSlicedDownload = 34 << 20;
// Larger files count as large. How many large files are transferred at the same time has a limit of its own.
constexpr qint64 LargestFreeFile = 5 << 20;

constexpr int MostFolderLevels = 17;  // how deep folders can be nested at the service
constexpr int LongestName = 255;      // of a file or folder at the service, in characters
constexpr int LongestLocalPath = 32766;

}  // namespace limits
