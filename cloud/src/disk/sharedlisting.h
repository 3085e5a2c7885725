#pragma once
// The whole content of a family's or a group's folder, whose service lists it in numbered pages.
#include <QList>
#include <QVector>
#include <functional>

#include "base/records/cloudfolder.h"
#include "base/records/requests.h"
#include "cache/taskbook.h"

constexpr qint64 ListingStopped = 9152;  // because all downloads are to end

using SharedPage =
    std::function<qint64(const H5fileListParam&, QList<QSharedPointer<CloudFileBase>>&, int& total)>;

// Each page in up to three tries, a second apart. What had come before a failure stays in nodes. It ends when the
// book's downloads are to end.
qint64 listSharedFolder(const CloudFolder& folder, const SharedPage& listPage, const TaskBook& book,
                        QVector<QSharedPointer<CloudFileBase>>& nodes);
