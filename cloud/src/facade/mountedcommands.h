#pragma once
// The person's commands for tasks of the mounted drive. Only the named tasks are meant, never what lies below them. Each
// says whether there was anything to do.
#include <QVector>

namespace mounted {

bool start(const QVector<int>& ids);  // what is held, with the folders that its uploads wait for
bool pause(const QVector<int>& ids);
bool stop(const QVector<int>& ids);   // for good; in the background its rows and partial files go

}  // namespace mounted
