#pragma once
// Finds out, after a failed transfer, whether its host can be reached at all, and writes that to the log.
//
// AddDetectTask returns at once; the probe runs as a background job. Many slices of one file fail together,
// so a host is probed once a minute at most. The mutex guards what is remembered of the hosts.
#include <QElapsedTimer>
#include <QHash>
#include <QMutex>
#include <QString>

#include "base/api.h"

namespace base {

class CLOUD_API RouteDetector {
public:
    static RouteDetector& GetInstance();

    // False when the host was probed just now, or is none. seconds: when the transfer failed, since the
    // epoch.
    bool AddDetectTask(const QString& host, const QString& purpose, const QString& details, qint64 seconds, int port);

private:
    RouteDetector() = default;

    QMutex mutex;
    QHash<QString, QElapsedTimer> probed;
};

}  // namespace base
