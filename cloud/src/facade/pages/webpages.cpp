/*
 * Opens addresses in the browser from background tasks, which all end in openPage(). jumpTo() also
 * asks for the address there, whereas openBehindLogin() asks on the caller's thread so that it can
 * return a failure. Both check for a logout after asking, before they use the address.
 */
#include "webpages.h"

#include <QUrl>

#include "account/accountwatch.h"
#include "base/async/asynop.h"
#include "base/host/events.h"
#include "base/host/hooks.h"
#include "base/refused.h"
#include "base/text/redact.h"
#include "disk/classicmanager.h"

namespace pages {

static void openPage(const QString& address) {
    if (!OpenUrlByDeskEnv(address)) ExecNotify(NotifyGeneral, EventPageNotOpened, nullptr);
}

void jumpTo(const Jump& jump) {
    // The watch is made here on the caller's thread, not inside the task. A logout before the task
    // starts is therefore noticed, too.
    AsynOp::run([jump, account = AccountWatch()] {
        QString url;
        const int code = jump.ask(url);
        if (code != 0) {
            if (jump.whenRefused) jump.whenRefused(code);
        } else if (account.hasLeft()) {
            CLOUD_LOG(level::warning) << " not opened: whoever is here now would be signed in as somebody else";
        } else if (!url.isEmpty()) {
            // Encoding turns "a&b" into "a%26b", so the target stays one value. The result is
            // plain ASCII, so fromLatin1() loses nothing.
            openPage(url + QString::fromLatin1(QUrl::toPercentEncoding(jump.target)));
        } else if (jump.whenEmpty) {
            CLOUD_LOG(level::critical) << jump.whenEmpty;
        }
    });
}

int openBehindLogin(ClassicManager& manager, const QString& url, int userId) {
    if (url.isEmpty() || userId == -1)
        return REFUSED(1) << " parameter is error, url = " << urlForLog(url) << ", userId = " << userId;
    QString login;
    const AccountWatch account;
    const int code = manager.getWebLoginUrl(userId, login);
    if (code != 0 || login.isEmpty() || account.hasLeft())
        return REFUSED(1) << " CloudNet.getRecycleUrl return failure, err = " << code << ", userId = " << userId
                          << ", url = " << urlForLog(url);
    AsynOp::run([address = login + url] { openPage(address); });
    return 0;
}

int openWebSite(const QString& url) {
    if (!isWebAddress(url)) return REFUSED(1) << " parameter is error, url = " << urlForLog(url);
    AsynOp::run([url] { openPage(url); });
    return 0;
}

}  // namespace pages
