#pragma once
// Unpacks the files of a skin. They come from the service as an archive, a pack, which could be damaged or harmful.
//
// A pack is unpacked only if its digest is right (if one is known) and its list of contents is harmless: no file name
// leads out of the folder, there are no links, and number and size of the files are within the limits below.
//
// The files are unpacked into a new folder, which then replaces the skin's old folder as a whole. If anything fails,
// the old folder stays.
#include <QString>

namespace skinpack {

constexpr qint64 LargestPack = 128 << 20;
constexpr qint64 MostBytes = 512 << 20;  // of all unpacked files together
constexpr int MostEntries = 10000;

// Returns true if name can be the name of a single folder: it isn't empty, "." or "..", and has no slash or backslash.
bool isFolderName(const QString& name);

// Checks a pack and unpacks it to `folder`. Returns false if it is damaged, harmful or can't be unpacked. If md5 is
// empty, the pack's digest isn't checked.
bool unpack(const QString& pack, const QString& md5, const QString& folder);

}  // namespace skinpack
