// A companion by itself. Which one, the build says. It ends when its host closes it, or nobody asks for it
// any more.
#include <signal.h>
#include <unistd.h>

#include <QJsonArray>
#include <QJsonDocument>
#include <cstdio>

#include "companion/companion.h"

int main() {
    // The signals that end it are taken here and nowhere else.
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
