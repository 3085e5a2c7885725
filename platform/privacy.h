#pragma once
// Other people may use the same machine and its local disks. These functions keep private files from them, and detect
// files, folders and links that they have put in this program's way.
#include <QFile>
#include <QString>

// Returns whether the file, folder or link belongs to another user. Returns false if it belongs to the owner of the
// folder around it, who may put there what they like, and on file systems that don't know owners (FAT, many network
// disks).
bool isOfAnotherUser(const QString& path);

// Opens a file or folder to read it, and returns its descriptor. It fails with EACCES if another user's link leads out
// of its folder to a file of this user. That file may be private, and the link's owner could make this program upload
// it to a place where they can read it. Links that belong to root are always followed.
int openByOwnLinks(const QString& path, int flags);

// Returns true if the open file `own` and what lies at `path` have the same owner, or if nothing lies there. Unlike
// isOfAnotherUser(), this makes no exception for the folder's owner.
bool hasSameOwner(const QFile& own, const QString& path);

// Returns a path for a file of this program: the wanted one, unless it leads to a link, a folder, another user's file
// or a write-protected file. Then a number is put before the file's name. Later calls return the same path, as long as
// nothing changes there.
QString ownFileName(const QString& path);

// Returns a folder that only this user can use, and creates it if it is missing. If the wanted name is taken, for
// example by another user's folder, a number is put behind it. Returns an empty text if no folder can be created.
QByteArray makeOwnFolder(const QByteArray& wanted);

// Opens a file to read and write it. Fails if the path names a link. If the file is new, only this user can use it,
// unless `permissions` allow more.
bool openDirectly(QFile& file, QIODevice::OpenMode mode = QIODevice::ReadWrite, int permissions = 0600);

// makePrivate() takes away other people's rights to a file, if it belongs to this user. makePrivateFolder() does the
// same for a folder. If the folder is missing, it is created, with those above it.
void makePrivate(const QString& file);
void makePrivate(const QFileDevice& file);  // for an open file; not every file system can do this
bool makePrivateFolder(const QString& path);
bool makeMissingFolder(const QString& path);  // creates a private folder, but doesn't change an existing one

// Gives an open file the permissions that new files of this user usually have.
void makeUsual(const QFile& file);
// Gives an open file the permissions and the group of a file that it is going to replace. If it can't have that group,
// its own group gets only the rights that everybody has.
void makeLike(const QFile& file, const QString& replaced);
// Returns the permissions to pass to open(), so that a new file in this folder gets the same as other new files there.
int usualPermissions(const QString& folder);
