#include "net/loginannouncer.h"

#include "base/async/replaceable.h"

static Replaceable<LoginAnnouncer>& installed() {
    static auto& announcer = *new Replaceable<LoginAnnouncer>;  // a login may still run when the statics go
    return announcer;
}

void setLoginAnnouncer(LoginAnnouncer announcer) { installed().set(std::move(announcer)); }

void announceLogin(RequestLayer layer, const QString& userName) {
    if (const LoginAnnouncer announcer = installed().get()) announcer(layer, userName);
}
