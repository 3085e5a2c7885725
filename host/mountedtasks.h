#pragma once
// Transfers of the mounted drive. The library keeps them in a plain list, in which a folder and what lies in
// it are tasks side by side.
#include "base/records/cloudfile.h"

namespace mountedtasks {
using Task = QSharedPointer<CloudFileBase>;

void load();                                // none of them runs yet
Task at(const QString& lsid);               // null: it is none of these
QVector<Task> askedFor();                   // those that no folder's task stands for
QVector<Task> withBelow(const Task& task);  // the task itself first
}  // namespace mountedtasks
