#pragma once
// Finds the spaces of an account by the words that the user types for them, such as "personal" or "family:Home".
#include "host/remotedrive.h"

std::unique_ptr<RemoteDrive> openDrive(const QString& space);

// A target folder that the user has typed. "family:Home:/Folder" lies in the family Home. "/Folder" names no space:
// then placeIn() takes its parameter `space`.
struct Place {
    QString space, path;
};
Place placeIn(const QString& space, const QString& words);

void copyItem(const QString& space, const QString& from, const QString& to);  // `to` may name a space: see placeIn()

QString spaceWords();           // "personal, family:NAME" and so on, for help texts
QStringList spacesOfAccount();  // a line for each space of the account, with what the user types for it
