#include "host/interruption.h"

#include <signal.h>

#include <atomic>
#include <initializer_list>

#include "host/failure.h"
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
    // nohup starts the program with SIGHUP ignored. Leave it so: the user wants the program to go on when the terminal
    // is closed.
    struct sigaction hangup {};
    sigaction(SIGHUP, nullptr, &hangup);
    if (hangup.sa_handler != SIG_IGN) sigaction(SIGHUP, &action, nullptr);
}

bool isInterrupted() { return interrupted; }

void waitForService() {
    constexpr int PauseMs = 200;
    if (isInterrupted()) throw Failure{Failure::Interrupted, "Interrupted. The service goes on with it."};
    NetClient::pause(PauseMs);
}
