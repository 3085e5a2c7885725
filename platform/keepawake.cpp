#include "platform/keepawake.h"

#include <fcntl.h>
#include <systemd/sd-bus.h>
#include <unistd.h>

#include <QCoreApplication>

constexpr quint64 longestAnswerMicroseconds = 1000000;

static int takeSleepLock(sd_bus* bus, const QByteArray& who, const QByteArray& why) {
    sd_bus_message* reply = nullptr;
    int received = -1;
    int lock = -1;
    sd_bus_set_method_call_timeout(bus, longestAnswerMicroseconds);
    // Blocking "sleep" also works against the desktop's own sleep timer, because the desktop asks the login manager to
    // sleep. The screen may still go dark.
    if (sd_bus_call_method(bus, "org.freedesktop.login1", "/org/freedesktop/login1", "org.freedesktop.login1.Manager",
                           "Inhibit", nullptr, &reply, "ssss", "sleep", who.constData(), why.constData(),
                           "block") >= 0 &&
        sd_bus_message_read(reply, "h", &received) >= 0)
        lock = fcntl(received, F_DUPFD_CLOEXEC, 0);  // a copy: the message closes its own descriptor
    sd_bus_message_unref(reply);
    return lock;
}

KeepAwake::KeepAwake(const QString& reason) {
    sd_bus* bus = nullptr;
    if (sd_bus_open_system(&bus) < 0) return;
    m_lock = takeSleepLock(bus, QCoreApplication::applicationName().toUtf8(), reason.toUtf8());
    sd_bus_flush_close_unref(bus);
}

KeepAwake::~KeepAwake() {
    if (m_lock >= 0) close(m_lock);
}
