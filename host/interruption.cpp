#include "host/interruption.h"

#include <signal.h>
#include <unistd.h>

#include <atomic>
#include <initializer_list>

#include "base/async/processend.h"
#include "host/terminal.h"
#include "net/netclient.h"

namespace {
std::atomic<bool> interrupted{false};
static_assert(std::atomic<bool>::is_always_lock_free, "a signal handler may touch nothing else");
}  // namespace

void catchInterruptions() {
    struct sigaction action {};
    action.sa_handler = [](int) { interrupted = true; };
    action.sa_flags = SA_RESTART | int(SA_RESETHAND);
    for (const int signal : {SIGINT, SIGTERM}) sigaction(signal, &action, nullptr);
    // Who started this with nohup wants it to go on when the terminal is closed.
    struct sigaction hangup {};
    sigaction(SIGHUP, nullptr, &hangup);
    if (hangup.sa_handler != SIG_IGN) sigaction(SIGHUP, &action, nullptr);
}

bool isInterrupted() { return interrupted; }

Failure stoppedTransfers() {
    return {Failure::Interrupted, "Stopped. The next transfer goes on from here, and so does \"cloud-host tasks\"."};
}

EndsWhenInterrupted::~EndsWhenInterrupted() {
    {
        const std::lock_guard lock(m_mutex);
        m_isOver = true;
    }
    m_changed.notify_all();
    m_watcher.join();
}

void EndsWhenInterrupted::watch() {
    constexpr std::chrono::milliseconds LookEvery{100};
    std::unique_lock lock(m_mutex);
    while (!m_changed.wait_for(lock, LookEvery, [this] { return m_isOver; })) {
        if (!isInterrupted()) continue;
        const Failure end = stoppedTransfers();
        terminal::warn(end.message);
        ProcessEnd::begin();
        _exit(end.code);  // the call doesn't return yet
    }
}

void waitForService() {
    constexpr int PauseMs = 200;
    if (isInterrupted()) throw Failure{Failure::Interrupted, "Stopped waiting; the service goes on with it."};
    NetClient::pause(PauseMs);
}
