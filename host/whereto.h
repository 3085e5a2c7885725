#pragma once
// Of several names the last one says where to. A shell's "*" puts whatever is here into that place, and it may be in the
// cloud as well. Who removes the files afterwards loses what was taken for a folder to put the others into: where the last
// name could be one of those that are to go, it is a Failure that says how to write either.
#include "host/login.h"
#include "host/remotedrive.h"

// The command as it is typed; the middle of a long list is left out.
QString commandText(const Options&, const QString& verb, const QStringList& names);

// Throws a Failure that names the first of these paths where there is no file and no folder.
void refuseMissing(const QStringList& paths);

void refuseUnclearPut(const Options&, const QStringList& names);
void refuseUnclearGet(const Options&, const RemoteDrive& drive, const QStringList& names);
