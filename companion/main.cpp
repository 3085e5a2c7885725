// A companion as a program of its own. CMake defines LINK as the companion that it plays. It ends when the host asks
// for that, when it gets SIGTERM or SIGINT, or when the host has sent nothing for five minutes.
#include <signal.h>
#include <unistd.h>

#include <QJsonArray>
#include <QJsonDocument>
#include <cstdio>

#include "companion/companion.h"

int main() {
    // Blocked before the companion starts its threads, so that these signals don't end the process but wake
    // sigtimedwait() below.
    sigset_t ending;
    sigemptyset(&ending);
    sigaddset(&ending, SIGTERM);
    sigaddset(&ending, SIGINT);
    pthread_sigmask(SIG_BLOCK, &ending, nullptr);

    const QJsonArray manners = QJsonDocument::fromJson(qgetenv(companion::MannersVariable)).array();
    companion::Companion companion(companion::LINK, manners, [] { kill(getpid(), SIGTERM); });
    printf("%d\n", companion.port());
    fflush(stdout);

    const timespec longestSilence{300, 0};
    size_t met = 0, metBefore;
    do {
        metBefore = met;
        if (sigtimedwait(&ending, nullptr, &longestSilence) > 0) break;
        met = companion.messagesMet();
    } while (met > metBefore);
    return 0;
}
