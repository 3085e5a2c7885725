#include "account/accountnetconfig.h"
#include "net/spaces/cloudfamilypdsnet.h"
#include "net/spaces/cloudgrouppdsnet.h"

const Request CopyToFamily =
    Request("CloudFamilyPDSNet::createAsyncTaks", "/file/batchCopy").login(Request::Login::Anyone);
const Request CopyToGroup =
    Request("CloudGroupPDSNet::createAsyncTaks", "/file/batchCopy").login(Request::Login::Anyone);

CloudFamilyPDSNet::CloudFamilyPDSNet(const QString& account) : CloudNetPDSBase(account) {
    m_businessType = FamilyPds;
    const net::Endpoint address =
        net::testEndpoint({2242, 2534}).value_or(net::Endpoint::parse(AccountNetConfig::instance()->values().albumUrl));
    m_baseUrl = address.base;
    m_port = address.port;
}

qint64 CloudFamilyPDSNet::createAsyncTaks(const H5TransferContentsPDSParam& request, QString& answer) {
    QString secure, plain;
    getRoouterAddr("personal", secure, plain);
    return askForPage(CopyToFamily, copyCall(request).to(secure.isEmpty() ? plain : secure), answer);
}

CloudGroupPDSNet::CloudGroupPDSNet(const QString& account) : CloudNetPDSBase(account) {
    m_businessType = GroupPds;
    const NetConfigValues config = AccountNetConfig::instance()->values();
    const net::Endpoint address =
        net::testEndpoint({2569, 6164}).value_or(net::Endpoint::parse(config.groupUrl, config.groupPort));
    m_baseUrl = address.base;
    m_port = address.port;
    getRoouterAddr("personal", m_httpsUrl, m_httpUrl);
}

qint64 CloudGroupPDSNet::createAsyncTaks(const H5TransferContentsPDSParam& request, QString& answer) {
    return askForPage(CopyToGroup, copyCall(request), answer);
}
