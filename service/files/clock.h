#pragma once
// The time at the service, by which it dates files and answers. It needn't be that of its clients.
#include <QDateTime>
#include <atomic>

namespace cloudservice {

class Clock {
public:
    QDateTime now() const { return QDateTime::currentDateTime().addSecs(ahead); }
    void set(qint64 secondsAhead) { ahead = secondsAhead; }

private:
    std::atomic<qint64> ahead{0};
};

}  // namespace cloudservice
