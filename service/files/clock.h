#pragma once
// The service's clock, for the times of files and answers. A test can set it ahead of the client's clock.
#include <QDateTime>
#include <atomic>

namespace cloudservice {

// Returns the local time. Only the first call asks for the time zone. Qt's currentDateTime() asks each time, which is
// slow, because the system then looks at the time zone's file.
inline QDateTime localNow() {
    static const int distance = QDateTime::currentDateTime().offsetFromUtc();
    return QDateTime::currentDateTimeUtc().toOffsetFromUtc(distance);
}

class Clock {
public:
    QDateTime now() const { return localNow().addSecs(m_ahead); }
    void set(qint64 secondsAhead) { m_ahead = secondsAhead; }
    // How long some of the service's computers don't know a new folder.
    void setLag(int milliseconds) { m_lagMs = milliseconds; }
    bool isUnknown(const QDateTime& created) const { return m_lagMs > 0 && created.addMSecs(m_lagMs) > now(); }

private:
    std::atomic<qint64> m_ahead{0};
    std::atomic<int> m_lagMs{0};
};

}  // namespace cloudservice
