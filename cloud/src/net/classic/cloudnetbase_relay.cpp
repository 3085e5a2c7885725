// Sends requests that the host's pages have written, with the headers of the classic API. Keeps the disk's size and the
// user's VIP level from the answers.
#include <QUrl>

#include "account/accountmanager.h"
#include "account/accountnetconfig.h"
#include "net/businesstype.h"
#include "net/classic/cloudnetbase.h"
#include "net/pagerelay.h"

namespace {

const Request Passthrough = net::pageRequest("CloudNetBase::passthrough");
const Request AlbumPassthrough = net::pageRequest("CloudNetBase::albumpassthrough");

const char* const AsksForDiskSize = "<getServiceDiskInfo>";

NetClient::Headers pageHeaders(const NetConfigValues& config) {
    return {
        {"x-yun-api-version", "v1"},           {"x-yun-module-type", "100"}, {"x-yun-client-info", config.deviceInfo},
        {"x-yun-app-channel", config.channel}, {"x-yun-svc-type", "1"},      {"x-yun-market-source", config.source}};
}

// Stores the disk's sizes, but only if the answer has both. With one of them, the free size would be wrong.
void keepDiskSizes(const QJsonObject& answer) {
    const QJsonObject sizes = answer["result"].toObject()["serviceDiskInfo"].toObject();
    bool hasTotal = false, hasUsed = false;
    const qint64 total = sizes["totalSize"].toString().toLongLong(&hasTotal);
    const qint64 used = sizes["usedSize"].toString().toLongLong(&hasUsed);
    if (!hasTotal || !hasUsed) return;
    AccountManager::instance()->setPersonalDiskFreeSize(total - used);
    AccountManager::instance()->setPersonalDiskTotalSize(total);
}

}  // namespace

// Pages always write the address of the production service. This function replaces it in a test environment. For
// groups, it also does so in production if this client's host isn't that of the general address for groups, or if its
// port isn't the one in the page's address.
void CloudNetBase::redirect(net::PageRelay& page, const QString& url, bool asksForDiskSize) const {
    const NetConfigValues config = AccountNetConfig::instance()->values();
    const bool isGroupElsewhere =
        m_businessType == GroupSpace &&
        (QUrl(m_baseUrl).host() != QUrl(config.groupUrl).host() || QUrl(url).port() != m_port);
    if (config.environment == 0 && !isGroupElsewhere) return;
    page.redirect({config.classicUrl, config.groupUrl, config.albumUrl},
                  asksForDiskSize ? net::environmentEndpoint(net::Api::Classic) : net::Endpoint{m_baseUrl, m_port});
}

qint64 CloudNetBase::passthrough(const QString& url, const QString& request, QString& response, bool xmlToJson,
                                 bool toBase64) {
    const NetConfigValues config = AccountNetConfig::instance()->values();
    const bool asksForDiskSize = request.contains(AsksForDiskSize);
    net::PageRelay page(url, request, xmlToJson, toBase64);
    if (!page.addressHas("note")) page.add(pageHeaders(config));
    page.addByTarget(config.deviceInfo);
    redirect(page, url, asksForDiskSize);
    const qint64 code = relay(Passthrough, page, response);
    if (code != net::Success || !isCurrentAccount()) return code;

    std::optional<int> level;
    if (asksForDiskSize)
        keepDiskSizes(page.answer());
    else if (request.contains("queryUserBenefits"))
        level = net::vipLevelOfBenefits(page.answer());
    else if (url.contains("userIdentity"))
        level = net::vipLevelOfIdentity(page.answer());
    if (level) AccountManager::instance()->setUserVipLevel(*level);
    return code;
}

qint64 CloudNetBase::albumpassthrough(const QString& url, const QString& request, QString& response, bool xmlToJson,
                                      bool toBase64) {
    net::PageRelay page(url, request, xmlToJson, toBase64);
    redirect(page, url, request.contains(AsksForDiskSize));
    page.add(pageHeaders(AccountNetConfig::instance()->values()));
    return relay(AlbumPassthrough, page, response);
}

qint64 CloudNetBase::passthroughNotLogin(const QString& url, const QString& request, QString& response, bool xmlToJson,
                                         bool toBase64) {
    return net::relayWithoutLogin(url, request, response, xmlToJson, toBase64);
}
