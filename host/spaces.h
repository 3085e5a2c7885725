#pragma once
// The spaces of an account, by the words for them: "personal", "family:NAME".
#include "host/remotedrive.h"

std::unique_ptr<RemoteDrive> openDrive(const QString& space);

// A place in another space is written with both: "family:NAME:/Folder". Without a space it's in the given
// one.
void copyItem(const QString& space, const QString& from, const QString& to);

QString spaceWords();  // how they are written, for the user
