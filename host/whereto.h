#pragma once
// If "put" or "get" has several names, the last one is the target. But it may be meant as one more file or folder to
// transfer. For "put *", for example, the last name is the last local file or folder, and the cloud may have a folder
// of the same name.
//
// Then "put" would upload only the others. If the user removed the local files afterwards, the last one would be lost.
// So if the last name can be one more file or folder to transfer, refuseUnclearPut() and refuseUnclearGet() throw a
// Failure. It shows how to type the command for either meaning.
#include "host/login.h"
#include "host/remotedrive.h"

// Returns a command as the user would type it. If there are many names, some in the middle are left out.
QString commandText(const Options&, const QString& verb, const QStringList& names);

// Throws a Failure that names the first of these paths where there is no file and no folder.
void refuseMissing(const QStringList& paths);

void refuseUnclearPut(const Options&, const QStringList& names);
void refuseUnclearGet(const Options&, const RemoteDrive& drive, const QStringList& names);
