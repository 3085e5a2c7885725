#pragma once
// If "put" or "get" has several names, the last one is the target. But the user may mean it as one more file or folder
// to transfer. For example, "put *" may end with the local folder "Trips". If the cloud has a folder "Trips", too,
// "put" would upload everything else into it. If the user then removed the local files, those in "Trips" would be lost.
//
// So refuseUnclearPut() and refuseUnclearGet() throw a Failure if the last name could also be transferred. It shows how
// to type the command for either meaning.
#include "host/login.h"
#include "host/remotedrive.h"

// Returns a command as the user would type it. If there are many names, some in the middle are left out.
QString commandText(const Options&, const QString& verb, const QStringList& names);

// Throws a Failure that names the first of these paths where there is no file and no folder.
void refuseMissing(const QStringList& paths);

void refuseUnclearPut(const Options&, const QStringList& names);
void refuseUnclearGet(const Options&, const RemoteDrive& drive, const QStringList& names);
