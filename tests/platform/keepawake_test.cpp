/*
 * Checks KeepAwake against a login manager that the test plays itself. LoginManager starts a
 * private dbus-daemon, points the environment at it and answers Inhibit on its own thread. The
 * handler gives away the write end of a pipe and keeps the read end, where a hang-up shows that
 * the caller has let go. The manager must exist before a KeepAwake does, which otherwise looks for
 * the bus elsewhere.
 */
#include "platform/keepawake.h"

#include <gtest/gtest.h>
#include <poll.h>
#include <systemd/sd-bus.h>
#include <unistd.h>

#include <QProcess>
#include <QTemporaryDir>
#include <atomic>
#include <thread>

namespace {
// Plays the system's login manager on a bus of its own. A client that wants the computer to stay awake gets one end
// of a pipe. Closing this end lets the computer sleep again.
struct LoginManager {
    QTemporaryDir dir;
    const QByteArray before = qgetenv("DBUS_SYSTEM_BUS_ADDRESS");
    QProcess daemon;
    sd_bus* bus = nullptr;
    std::string what, mode;
    // Until a call has come, poll() skips the negative descriptor, and isReleased() is false after
    // its timeout.
    int pipeEnds[2]{-1, -1};
    std::atomic<bool> stopped{false};
    std::thread server;

    LoginManager() {
        const QString address = "unix:path=" + dir.filePath("bus");
        daemon.start("dbus-daemon", {"--session", "--nofork", "--nosyslog", "--print-address", "--address=" + address});
        daemon.waitForReadyRead(10000);
        qputenv("DBUS_SYSTEM_BUS_ADDRESS", address.toUtf8());
        static const sd_bus_vtable methods[] = {SD_BUS_VTABLE_START(0),
                                                SD_BUS_METHOD("Inhibit", "ssss", "h", &LoginManager::inhibit, 0),
                                                SD_BUS_VTABLE_END};
        const bool ready = sd_bus_open_system(&bus) >= 0 &&
                           sd_bus_add_object_vtable(bus, nullptr, "/org/freedesktop/login1",
                                                    "org.freedesktop.login1.Manager", methods, this) >= 0 &&
                           sd_bus_request_name(bus, "org.freedesktop.login1", 0) >= 0;
        EXPECT_TRUE(ready);
        // Only this thread uses the bus until the destructor has joined it. The wait is in
        // microseconds, so an idle loop looks at `stopped` after 20 ms.
        server = std::thread([this] {
            while (!stopped)
                if (sd_bus_process(bus, nullptr) == 0) sd_bus_wait(bus, 20000);
        });
    }
    ~LoginManager() {
        stopped = true;
        server.join();
        sd_bus_flush_close_unref(bus);
        qputenv("DBUS_SYSTEM_BUS_ADDRESS", before);
        daemon.kill();
        daemon.waitForFinished();
    }

    static int inhibit(sd_bus_message* call, void* self, sd_bus_error*) {
        auto& manager = *static_cast<LoginManager*>(self);
        const char *what, *who, *why, *mode;
        if (sd_bus_message_read(call, "ssss", &what, &who, &why, &mode) < 0 || pipe(manager.pipeEnds) != 0) return -1;
        manager.what = what;
        manager.mode = mode;
        const int result = sd_bus_reply_method_return(call, "h", manager.pipeEnds[1]);
        // The reply carries a duplicate of the descriptor. If this one stayed open, the pipe would
        // never hang up.
        close(manager.pipeEnds[1]);
        return result;
    }

    bool isReleased(int timeoutMs) const {
        pollfd end{pipeEnds[0], 0, 0};
        // POLLHUP is reported without being asked for, once the last write end is closed.
        return poll(&end, 1, timeoutMs) == 1 && (end.revents & POLLHUP);
    }
};
}  // namespace

TEST(KeepAwake, HoldsOffSleepWhileItLives) {
    LoginManager manager;
    {
        const KeepAwake awake("files are on their way");
        ASSERT_TRUE(awake.isHeld());
        EXPECT_EQ(manager.what, "sleep");
        EXPECT_EQ(manager.mode, "block");
        EXPECT_FALSE(manager.isReleased(50));
    }
    EXPECT_TRUE(manager.isReleased(10000));
}

TEST(KeepAwake, DoesNothingWithoutALoginManager) {
    const QByteArray before = qgetenv("DBUS_SYSTEM_BUS_ADDRESS");
    qputenv("DBUS_SYSTEM_BUS_ADDRESS", "unix:path=/nowhere/bus");
    EXPECT_FALSE(KeepAwake("transfers").isHeld());
    qputenv("DBUS_SYSTEM_BUS_ADDRESS", before);
}
