#pragma once
// Other people use the same machine, and the same disks: what they mustn't read, and what they may have put in our way.
#include <QFile>
#include <QString>

// Somebody has put this file, folder or link there who is neither this user nor the owner of the folder around it; the
// latter may do there what he likes. On a disk without owners of its own (FAT, many network disks) all is everybody's.
bool isSomebodyElses(const QString& path);

// Opens a file or folder to read it, but fails with EACCES where somebody else's link leads out of its folder to one of this
// user's: it may be private, and would then be sent to wherever the link's owner wants it. Root's links are everybody's.
int openByOwnLinks(const QString& path, int flags);

// Whether the open file, which is our own, and what has the path belong to one person, as this disk sees it; also if nothing
// has it. Whoever owns the folder doesn't give away his files with that.
bool hasSameOwner(const QFile& own, const QString& path);

// The name for a file of our own: the wanted one, or one with a number before it when a link, a folder or somebody else's
// file has that. The same each time, as long as they stay.
QString ownFileName(const QString& path);

// A folder for this user alone in a place where everybody may put one: the wanted one, or one with a number behind it while
// somebody else has that. Empty: there is none to be had.
QByteArray makeOwnFolder(const QByteArray& wanted);

// Opens a file to read and write, never through a link. A new one is for this user alone, unless others are let in.
bool openDirectly(QFile& file, QIODevice::OpenMode mode = QIODevice::ReadWrite, int permissions = 0600);

// What is there is for this user alone from now on, if it is his. A missing folder is made, with those above it.
void makePrivate(const QString& file);
void makePrivate(const QFileDevice& file);  // an open one; not every file system can
bool makePrivateFolder(const QString& path);
bool makeMissingFolder(const QString& path);  // the same, but one that is there stays as it is

// An open file gets the permissions that the user's new files have.
void makeUsual(const QFile& file);
// Or those of a file that it is to replace, with its group. Where it can't have that, its own group has the rights of others.
void makeLike(const QFile& file, const QString& replaced);
// With what one is to be made in the folder to have them at once.
int usualPermissions(const QString& folder);
