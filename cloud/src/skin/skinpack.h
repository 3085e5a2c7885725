#pragma once
// The files of a skin, which come from outside as an archive.
//
// Nothing of a pack is unpacked before its digest agrees and its list of contents is harmless: no name leads
// out of the folder, no entry is a link, and all of them together stay within the limits. The files go to a
// folder of their own, which takes the place of the skin's old one in one step; whatever goes wrong, the old
// one stays.
#include <QString>

namespace skinpack {

constexpr qint64 LargestPack = 128 << 20;
constexpr qint64 MostBytes = 512 << 20;  // unpacked
constexpr int MostEntries = 10000;

// A name that is one piece of a path and nothing more.
bool isFolderName(const QString& name);

// MD5 in any letter case; an empty one is not compared.
bool unpack(const QString& pack, const QString& md5, const QString& folder);

}  // namespace skinpack
