// Web pages of the service, which the browser opens already signed in, and requests that pages send through here.
// Opening works in the background: neither the service nor the browser holds up the page that asked.
#include <QUrl>

#include "base/async/asynop.h"
#include "base/host/events.h"
#include "base/host/hooks.h"
#include "base/log.h"
#include "base/text/redact.h"
#include "disk/clouddiskmanager.h"
#include "disk/clouddiskpdsmanager.h"
#include "facade/iclouddiskbase.h"
#include "pagenews.h"

namespace {

using AskForAddress = std::function<int(QString& url)>;

constexpr int Nobody = -1;
// What jumpTo reports to the page. LoginEnded is also compared with the code that comes from
// asking for the address.
enum Problem { LoginEnded = 4006, NetworkFailed = 6 };

CloudDiskManager& classic() { return *CloudDiskManager::instance(); }
CloudDiskPDSManager& pds() { return *CloudDiskPDSManager::instance(); }

void openPage(const QString& address) {
    if (!OpenUrlByDeskEnv(address)) ExecNotify(NotifyGeneral, EventPageNotOpened, nullptr);
}

struct Jump {
    AskForAddress ask;
    // Added to the address in encoded form; when empty, the address stays as it came.
    QString target = {};          // a page behind the login, whose address ends where this one begins
    bool tellsOfFailure = false;  // also when the login is fine
    const char* whenEmpty = nullptr;
};

// Gives 1 for Nobody, and otherwise 0 at once, which says only that the work has begun. What fails
// later can reach the page only as a message.
int jumpTo(int userId, const Jump& jump) {
    if (userId == Nobody) return 1;
    // The jump is copied, since the callers pass a temporary that is gone when the work runs.
    AsynOp::run([jump] {
        QString url;
        const int code = jump.ask(url);
        // An ended login is always told, as the user can mend it by signing in. A code of 12, say,
        // is told as NetworkFailed if the jump wants that, and otherwise passes silently.
        if (code == LoginEnded || (code != 0 && jump.tellsOfFailure))
            pages::sendTransferListError(code == LoginEnded ? LoginEnded : NetworkFailed, 0, 0);
        if (code != 0) return;
        // The encoding makes the target a single value: a/b?c=1 becomes a%2Fb%3Fc%3D1, so its own
        // signs can't be read as parts of the login address.
        if (!url.isEmpty()) openPage(url + QString::fromLatin1(QUrl::toPercentEncoding(jump.target)));
        else if (jump.whenEmpty) CLOUD_LOG(level::critical) << jump.whenEmpty;
    });
    return 0;
}

// A fresh node that carries only the account, for calls that take a node where just the user
// matters.
CloudFileBasePtr nodeOf(int userId) {
    const auto node = QSharedPointer<CloudFile>::create();
    node->accountId = userId;
    return node;
}

using AddressOf = int (ClassicManager::*)(CloudFileBasePtr node, QString& url);
// Binds one of the manager's methods to a user. Both are copied, because the call comes later, in
// the background.
AskForAddress pageOf(AddressOf address, int userId) {
    return [=](QString& url) { return (classic().*address)(nodeOf(userId), url); };
}

AskForAddress signedInPage(int userId) {
    return [userId](QString& url) { return pds().getZavizoWebAuthenticationUrl(nodeOf(userId), url); };
}

// Anything else that a page names, such as a file or a program, would be started by the desktop.
bool isWebAddress(const QString& url) {
    // The scheme must stand at the very beginning, in whatever case: HTTP passes, while a leading
    // space or a bare host name doesn't.
    return url.startsWith("https://", Qt::CaseInsensitive) || url.startsWith("http://", Qt::CaseInsensitive);
}

// Looks for the tag anywhere in the raw text, without parsing it, and case counts.
bool isForClassicApi(const QString& request) { return request.contains("<getServiceDiskInfo>"); }

}  // namespace

int ICloudDiskBase::jumpWebRecycle(int userId) { return jumpTo(userId, {pageOf(&ClassicManager::getRecycleUrl, userId)}); }
int ICloudDiskBase::jumpWebChangePassword(int userId) {
    return jumpTo(userId, {pageOf(&ClassicManager::getChangePasswordUrl, userId), {}, false, " chgpwd url is empty"});
}
// The only jump here that tells the page of failures other than an ended login.
int ICloudDiskBase::jumpWebDocPreview(int userId, QString documentAddress) {
    return jumpTo(userId, {signedInPage(userId), documentAddress, true});
}
int ICloudDiskBase::jumpWebPlatformUrllink(int userId, QString link) {
    return jumpTo(userId, {signedInPage(userId), link});
}
// The user comes from the page's session here; if that is Nobody, jumpTo refuses.
int ICloudDiskBase::jumpWebZavizo() {
    const int userId = getH5CurrentUserId();
    return jumpTo(userId, {pageOf(&ClassicManager::getZavizoWebUrl, userId)});
}
int ICloudDiskBase::jumpAIWebchat() {
    const int userId = getH5CurrentUserId();
    return jumpTo(userId, {pageOf(&ClassicManager::getAIWebchatUrl, userId)});
}
int ICloudDiskBase::jumpWebShare(const QString& first, const QString& second, const QString& third) {
    const int userId = getH5CurrentUserId();
    // Captures by value, so the three strings are copies that outlive the caller's references.
    return jumpTo(userId, {[=](QString& url) { return classic().getShareUrl(nodeOf(userId), url, first, second, third); }});
}

int ICloudDiskBase::h5OpenWebExtractFile(const QString& url, int userId) {
    if (url.isEmpty() || userId == Nobody) {
        CLOUD_LOG(level::critical) << " parameter is error, url = " << urlForLog(url) << ", userId = " << userId;
        return 1;
    }
    QString login;
    // Asked before returning, unlike in jumpTo, so that a failure can be given back as 1. Only the
    // opening is left to the background.
    const int code = classic().getWebLoginUrl(userId, login);
    if (code != 0 || login.isEmpty()) {
        CLOUD_LOG(level::critical) << " CloudNet.getRecycleUrl return failure, err = " << code
                                   << ", userId = " << userId << ", url = " << urlForLog(url);
        return 1;
    }
    AsynOp::run([address = login + url] { openPage(address); });
    return 0;
}

int ICloudDiskBase::h5OpenWebSite(QString url) {
    if (!isWebAddress(url)) {
        CLOUD_LOG(level::critical) << " parameter is error, url = " << urlForLog(url);
        return 1;
    }
    AsynOp::run([url] { openPage(url); });
    return 0;
}

int ICloudDiskBase::dataReporting(QString data) {
    CLOUD_LOG(level::info) << ", data = " << bodyForLog(data);
    if (data.isEmpty()) return 1;
    // The receiver gets the address of a local string, which ends with this call: what is to be
    // kept must be copied.
    ExecNotify(NotifyGeneral, EventPageMessage, &data);
    return 0;
}

// ---- requests that a page has written itself ----

int ICloudDiskBase::h5Passthrough(QString account, const QString& url, const QString& request, QString& response,
                                  bool xmlToJson, bool toBase64, int, int) {
    // The text of the request alone chooses the manager; account and url are handed on unchanged
    // either way.
    if (isForClassicApi(request))
        return int(classic().passthrough(account, url, request, response, xmlToJson, toBase64));
    return int(pds().passthrough(account, url, request, response, xmlToJson, toBase64));
}
int ICloudDiskBase::h5AlbumPassthrough(QString account, const QString& url, const QString& request, QString& response,
                                       bool xmlToJson, bool toBase64, int, int) {
    if (isForClassicApi(request))
        return int(classic().albumpassthrough(account, url, request, response, xmlToJson, toBase64));
    return int(pds().albumpassthrough(account, url, request, response, xmlToJson, toBase64));
}

// Without an account there is no choice by content: the request goes to pds whatever it holds.
int ICloudDiskBase::h5Passthrough(const QString& url, const QString& request, QString& response, bool xmlToJson,
                                  bool toBase64, int) {
    return int(pds().passthrough(url, request, response, xmlToJson, toBase64));
}
int ICloudDiskBase::h5AlbumPassthrough(const QString& url, const QString& request, QString& response, bool xmlToJson,
                                       bool toBase64, int tag) {
    return h5Passthrough(url, request, response, xmlToJson, toBase64, tag);
}
