#pragma once
// Many open files forced to the disk at once.
#include <QVector>

// Which of them would outlive a loss of power, as they are now. One by one a disk is made to empty its own cache for
// each; together, once for nearly all.
QVector<bool> writeThrough(const QVector<int>& files);
