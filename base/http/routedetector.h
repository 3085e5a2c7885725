#pragma once
// After a transfer's connection has failed, checks whether the server can be reached at all, and logs the result.
//
// The check runs in the background. Many slices of one file fail together, so a server is checked at most once a
// minute. The mutex guards m_probed.
#include <QElapsedTimer>
#include <QHash>
#include <QMutex>
#include <QString>

#include "base/api.h"

namespace base {

class CLOUD_API RouteDetector {
public:
    static RouteDetector& GetInstance();

    // Starts a check of the server `host`. Returns false if `host` is empty, or was checked within the last minute.
    // `seconds` is the time when the connection failed, in seconds since 1970.
    bool AddDetectTask(const QString& host, const QString& purpose, const QString& details, qint64 seconds, int port);

private:
    RouteDetector() = default;

    QMutex m_mutex;
    QHash<QString, QElapsedTimer> m_probed;
};

}  // namespace base
