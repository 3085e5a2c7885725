// The command "sync" asks the sync folder how far it is. The sync folder is a program of its own. The library finds it
// and tells it the login.
#include <QDeadlineTimer>

#include "base/text/redact.h"
#include "host/command.h"
#include "host/failure.h"
#include "host/terminal.h"
#include "links/cloudsynczone.h"

// Waits until the library has found the program of the sync folder, which it looks for on another thread. That takes
// milliseconds if the program runs, but seconds if it doesn't answer. Throws a Failure if the program isn't found.
static CCloudSyncZone& linkedSyncFolder() {
    constexpr int LongestMs = 5000, BetweenLooksMs = 10;
    CCloudSyncZone& zone = *CCloudSyncZone::instance();
    const QDeadlineTimer deadline(LongestMs);
    while (true) {
        const bool isLastLook = zone.hasLooked() || deadline.hasExpired();
        if (zone.isConnectToSync()) return zone;
        if (isLastLook) throw Failure{Failure::General, "The sync folder isn't running, or doesn't answer."};
        NetClient::pause(BetweenLooksMs);
    }
}

void showSync(const Options&, const QStringList& arguments) {
    const bool isToBegin = !arguments.isEmpty();
    if (isToBegin && arguments[0] != "now") throw Failure{Failure::BadUsage, "Usage: sync [now]"};
    CCloudSyncZone& zone = linkedSyncFolder();
    if (isToBegin && !zone.immediatelySync()) throw Failure{Failure::General, "The sync folder doesn't begin now."};

    constexpr int Unfinished = 1;
    H5TransferInfoNSDReq request;
    request.account = currentAccount();
    request.dataType = Unfinished;
    H5TransferInfoNSDRes list;
    if (zone.getTransferInfo(request, list) != 0)
        throw Failure{Failure::General, "The sync folder doesn't tell how far it is."};
    terminal::print(QStringLiteral("The sync folder works for %1: %2 on %3 way, %4.")
                        .arg(AccountDesensitization(list.head.account),
                             list.transCount == 1 ? "1 file" : QString("%1 files").arg(list.transCount),
                             list.transCount == 1 ? "its" : "their",
                             list.waitCount == 1 ? "1 waits" : QString("%1 wait").arg(list.waitCount)));
}
