#pragma once
// A task's columns (CloudDiskDb::Field) as values: read from the record, compared in the column's kind, set.
#include <QVariant>

#include "base/records/cloudfile.h"
#include "db/clouddiskdb.h"

// file: the same record, null for a folder. False for a column that has no value here.
bool taskFieldValue(const QSharedPointer<CloudFileBase>& task, const QSharedPointer<CloudFile>& file,
                    CloudDiskDb::Field field, QVariant& value);
bool sameFieldValue(CloudDiskDb::Field field, const QVariant& first, const QVariant& second);
bool setTaskField(CloudFileBase& task, CloudDiskDb::Field field, const QVariant& value);
qint64 clampToLimit(qint64 value, qint64 limit);  // 0 to limit; without an upper end when limit is 0
