#include "net/cloudnetfactory.h"

#include "base/log.h"
#include "base/text/redact.h"
#include "net/classic/cloudnet.h"
#include "net/pds/cloudpdsnet.h"
#include "net/spaces/cloudfamilynet.h"
#include "net/spaces/cloudfamilypdsnet.h"
#include "net/spaces/cloudgroupnet.h"
#include "net/spaces/cloudgrouppdsnet.h"
#include "net/spaces/cloudsafeboxnet.h"

namespace {

template <class Client>
QSharedPointer<Client> loggedIn(const QSharedPointer<Client>& client, const QString& account, const QString& module,
                                qint64* loginCode = nullptr) {
    const qint64 code = client->login();
    if (loginCode) *loginCode = code;
    client->setRouterAddr(module);
    if (code == net::Success) return client;
    CLOUD_LOG(level::critical) << " account = " << AccountDesensitization(account)
                               << ", user login failure. code = " << code;
    return {};
}

}  // namespace

QSharedPointer<CloudNetBase> CloudNetFactory::create(const QString& account, int businessType, QString module,
                                                     qint64* loginCode) {
    if (businessType == GroupSpace)
        return loggedIn<CloudNetBase>(QSharedPointer<CloudGroupNet>::create(account), account, "shareGroup", loginCode);
    if (businessType == SafeBoxSpace)
        return loggedIn<CloudNetBase>(QSharedPointer<CloudSafeBoxNet>::create(account), account, "personal", loginCode);
    if (isFamilySpace(businessType)) {
        const auto family = QSharedPointer<CloudFamilyNet>::create(account);
        family->setBusinessType(businessType);
        return loggedIn<CloudNetBase>(family, account, "family", loginCode);
    }
    const auto client = QSharedPointer<CloudNet>::create(account);
    const bool ownModule = !module.isEmpty() && module != client->getUrl();
    return loggedIn<CloudNetBase>(client, account, ownModule ? module : QStringLiteral("personal"), loginCode);
}

QSharedPointer<CloudNetPDSBase> CloudNetFactory::pdsCreate(const QString& account, int businessType,
                                                           const QString& sessionId) {
    if (businessType == GroupPds)
        return loggedIn<CloudNetPDSBase>(QSharedPointer<CloudGroupPDSNet>::create(account), account, "personal");
    if (businessType == FamilyPds || businessType == FamilyAlbumPds)
        return loggedIn<CloudNetPDSBase>(QSharedPointer<CloudFamilyPDSNet>::create(account), account, "family");
    const auto client = QSharedPointer<CloudPDSNet>::create(account);
    if (!sessionId.isEmpty()) client->setSessionid(sessionId);
    return loggedIn<CloudNetPDSBase>(client, account, "personal");
}

QSharedPointer<CloudMountPDSNet> CloudNetFactory::mountCreate(const QString& account, int, const QString& sessionId) {
    const auto client = QSharedPointer<CloudMountPDSNet>::create(account);
    client->setSessionid(sessionId);
    return loggedIn<CloudMountPDSNet>(client, account, "mount");
}
