#include "net/loginannouncer.h"

#include "base/async/guarded.h"
#include "platform/lasting.h"

// A login may still run when the statics go.
static Guarded<LoginAnnouncer>& installed() { return lasting<installed>(); }

void setLoginAnnouncer(LoginAnnouncer announcer) { installed().set(std::move(announcer)); }

void announceLogin(RequestLayer layer, const QString& userName) {
    if (const LoginAnnouncer announcer = installed().get()) announcer(layer, userName);
}
