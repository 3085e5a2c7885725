#pragma once
// The time at the service, by which it dates files and answers. It needn't be that of its clients.
#include <QDateTime>
#include <atomic>

namespace cloudservice {

// By the zone's distance at the start: whoever asks for local time has the system look at the zone's file.
inline QDateTime localNow() {
    static const int distance = QDateTime::currentDateTime().offsetFromUtc();
    return QDateTime::currentDateTimeUtc().toOffsetFromUtc(distance);
}

class Clock {
public:
    QDateTime now() const { return localNow().addSecs(ahead); }
    void set(qint64 secondsAhead) { ahead = secondsAhead; }

private:
    std::atomic<qint64> ahead{0};
};

}  // namespace cloudservice
