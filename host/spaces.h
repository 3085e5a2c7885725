#pragma once
// The spaces of an account, by the words for them: "personal", "family:NAME".
#include "host/remotedrive.h"

std::unique_ptr<RemoteDrive> openDrive(const QString& space);

// Where something is to go: "/Folder" is in the given space, "family:NAME:/Folder" in its own.
struct Place {
    QString space, path;
};
Place placeIn(const QString& space, const QString& words);

void copyItem(const QString& space, const QString& from, const QString& to);  // to: a place

QString spaceWords();           // how they are written, for the user
QStringList spacesOfAccount();  // a line for each, with the word that opens it
