// Opens web pages in the browser, most of them with the user already logged in. Also passes on requests that the host's
// pages have written themselves.
#include "../pages/messages.h"
#include "../pages/webpages.h"
#include "base/host/events.h"
#include "base/host/hooks.h"
#include "base/http/transportresult.h"
#include "base/log.h"
#include "base/text/redact.h"
#include "disk/clouddiskmanager.h"
#include "disk/clouddiskpdsmanager.h"
#include "facade/iclouddiskbase.h"

namespace {

using pages::AddressOf, pages::AskForAddress, pages::Jump;

constexpr int Nobody = -1;

CloudDiskManager& classic() { return *CloudDiskManager::instance(); }
CloudDiskPDSManager& pds() { return *CloudDiskPDSManager::instance(); }

void tellProblem(int code) {
    const int problem = code == result::LoginEnded ? code : int(transport::HostNotResolved);
    pages::sendTransferListError(pages::Dialect::Disk, problem, 0, 0);
}
void tellEndedLogin(int code) {
    if (code == result::LoginEnded) tellProblem(code);
}

int jumpTo(int userId, Jump jump) {
    if (userId == Nobody) return 1;
    if (!jump.whenRefused) jump.whenRefused = tellEndedLogin;
    pages::jumpTo(jump);
    return 0;
}

CloudFileBasePtr nodeOf(int userId) {
    const auto node = QSharedPointer<CloudFile>::create();
    node->accountId = userId;
    return node;
}

AskForAddress pageOf(AddressOf address, int userId) {
    return [=](QString& url) { return (classic().*address)(nodeOf(userId), url); };
}

AskForAddress signedInPage(int userId) {
    return [userId](QString& url) { return pds().getZavizoWebAuthenticationUrl(nodeOf(userId), url); };
}

bool isForClassicApi(const QString& request) { return request.contains("<getServiceDiskInfo>"); }

}  // namespace

int ICloudDiskBase::jumpWebRecycle(int userId) {
    return jumpTo(userId, {pageOf(&ClassicManager::getRecycleUrl, userId)});
}
int ICloudDiskBase::jumpWebChangePassword(int userId) {
    return jumpTo(userId, {pageOf(&ClassicManager::getChangePasswordUrl, userId), {}, {}, " chgpwd url is empty"});
}
int ICloudDiskBase::jumpWebDocPreview(int userId, QString documentAddress) {
    return jumpTo(userId, {signedInPage(userId), documentAddress, tellProblem});
}
int ICloudDiskBase::jumpWebPlatformUrllink(int userId, QString link) {
    return jumpTo(userId, {signedInPage(userId), link});
}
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
    return jumpTo(userId,
                  {[=](QString& url) { return classic().getShareUrl(nodeOf(userId), url, first, second, third); }});
}

int ICloudDiskBase::h5OpenWebExtractFile(const QString& url, int userId) {
    return pages::openBehindLogin(classic(), url, userId);
}
int ICloudDiskBase::h5OpenWebSite(QString url) { return pages::openWebSite(url); }

int ICloudDiskBase::dataReporting(QString data) {
    CLOUD_LOG(level::info) << ", data = " << bodyForLog(data);
    if (data.isEmpty()) return 1;
    ExecNotify(NotifyGeneral, EventPageMessage, &data);
    return 0;
}

// ---- requests that a page has written itself ----

int ICloudDiskBase::h5Passthrough(QString account, const QString& url, const QString& request, QString& response,
                                  bool xmlToJson, bool toBase64, int, int) {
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

int ICloudDiskBase::h5Passthrough(const QString& url, const QString& request, QString& response, bool xmlToJson,
                                  bool toBase64, int) {
    return int(pds().passthrough(url, request, response, xmlToJson, toBase64));
}
int ICloudDiskBase::h5AlbumPassthrough(const QString& url, const QString& request, QString& response, bool xmlToJson,
                                       bool toBase64, int tag) {
    return h5Passthrough(url, request, response, xmlToJson, toBase64, tag);
}
