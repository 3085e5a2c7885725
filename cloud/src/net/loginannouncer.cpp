#include "net/loginannouncer.h"

#include <QMutex>

namespace {
QBasicMutex mutex;
LoginAnnouncer& installed() {
    static auto* announcer = new LoginAnnouncer;  // a login may still run when the statics go
    return *announcer;
}
}  // namespace

void setLoginAnnouncer(LoginAnnouncer announcer) {
    QMutexLocker lock(&mutex);
    std::swap(installed(), announcer);
}

void announceLogin(RequestLayer layer, const QString& userName) {
    QMutexLocker lock(&mutex);
    const LoginAnnouncer announcer = installed();
    lock.unlock();
    if (announcer) announcer(layer, userName);
}
