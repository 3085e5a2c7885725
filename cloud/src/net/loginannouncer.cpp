#include "net/loginannouncer.h"

#include "base/async/guarded.h"
#include "platform/lasting.h"

// Never destroyed: at the end of the process a login may still run after the static objects are gone.
static Guarded<LoginAnnouncer>& installed() { return lasting<installed>(); }

void setLoginAnnouncer(LoginAnnouncer announcer) { installed().set(std::move(announcer)); }

void announceLogin(RequestLayer layer, const QString& userName) {
    if (const LoginAnnouncer announcer = installed().get()) announcer(layer, userName);
}
