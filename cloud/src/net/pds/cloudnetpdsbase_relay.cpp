// Sends requests that the host's pages have written, with the headers of the PDS API. Keeps the safe box's session and
// the user's VIP level from the answers.
#include "account/accountmanager.h"
#include "account/accountnetconfig.h"
#include "net/pagerelay.h"
#include "net/pds/cloudnetpdsbase.h"
#include "net/pds/pdsrequests.h"

const Request Passthrough = net::pageRequest("CloudNetPDSBase::passthrough");
const Request AlbumPassthrough = net::pageRequest("CloudNetPDSBase::albumpassthrough");

GuardedText CloudNetPDSBase::m_strAppSessionId;

void CloudNetPDSBase::addPageHeaders(net::PageRelay& page, bool forAlbum) const {
    Headers headers = pds::baseHeaders(m_accountData.belongsPlatform);
    const QString client = headers["x-yun-client-info"];
    headers.remove("Accept");  // page.add() would replace the page's own "Accept" and "Connection"
    headers.remove("Connection");
    if (page.addressHas("mount")) {
        headers.remove("x-yun-op-type");
        headers.remove("x-yun-svc-type");
        headers["x-UserAgent"] = "PC";
        headers["x-yun-module-type"] = "103";
        if (forAlbum) {
            headers.remove("x-yun-module-type");
            headers.remove("x-yun-device-id");
        }
    } else if (page.addressHas("note") && !forAlbum) {
        headers.clear();
    } else {
        for (const char* word : {"surplusNum", "convertFile", "convertPdf", "convertProcess"}) {
            if (!page.addressHas(word)) continue;
            headers.remove("x-yun-api-version");
            headers["x-deviceinfo"] = client;
        }
        if (page.targetHas("getWpsUrl")) headers["x-DeviceInfo"] = client;
    }
    page.add(headers);
    if (forAlbum) return;
    page.addByTarget(client);
    if (page.targetHas("safebox/applySecMail")) page.add({{"x-yun-api-version", "v2"}});
}

qint64 CloudNetPDSBase::relay(const Request& type, net::PageRelay& page, QString& answer, bool forAlbum) {
    addPageHeaders(page, forAlbum);
    const NetConfigValues config = AccountNetConfig::instance()->values();
    // Pages always write addresses of the production service. In a test environment, replace them by this client's
    // address.
    if (config.environment != 0) page.redirect({config.pdsUrl, config.groupUrl, config.albumUrl}, endpoint(type));
    page.withHead(page.isGet());
    return NetClient::relay(type, page, answer);
}

qint64 CloudNetPDSBase::passthrough(const QString& url, const QString& request, QString& answer, bool xmlToJson,
                                    bool base64Body) {
    net::PageRelay page(url, request, xmlToJson, base64Body);
    if (const qint64 code = relay(Passthrough, page, answer, false)) return code;
    const QJsonObject told = page.answer();
    if (url.contains("safebox/login") && !told.isEmpty() && !page.wasXml())
        m_strAppSessionId = told["data"].toObject()["appSessionID"].toString();
    const std::optional<int> level =
        url.contains("userIdentity") && isCurrentAccount() ? net::vipLevelOfIdentity(told) : std::nullopt;
    if (level) AccountManager::instance()->setUserVipLevel(*level);
    return net::Success;
}

qint64 CloudNetPDSBase::albumpassthrough(const QString& url, const QString& request, QString& answer, bool xmlToJson,
                                         bool base64Body) {
    net::PageRelay page(url, request, xmlToJson, base64Body);
    return relay(AlbumPassthrough, page, answer, true);
}

qint64 CloudNetPDSBase::passthroughNotLogin(const QString& url, const QString& request, QString& answer, bool xmlToJson,
                                            bool base64Body) {
    return net::relayWithoutLogin(url, request, answer, xmlToJson, base64Body);
}
