#include "host/notifications.h"

#include <QMap>

#include "base/host/hooks.h"
#include "host/terminal.h"

void printNotifications() {
    HostHooks hooks;
    hooks.execNotify = [](NotifyType, int event, void*) {
        // The others are for pages; what becomes of a transfer stands in its list.
        static const QMap<int, QString> known{
            {EventLoginExpired, "the login has expired, please log in again"},
            {EventPageNotOpened, "a web page can't be opened"},
            {EventTokenInvalid, "the service refused the login"},
            {EventUploadRefused, "the service refused a file's name or size"},
        };
        if (known.contains(event)) Terminal::instance().warn("notice: " + known[event]);
    };
    installHostHooks(hooks);
}
