// Requests to the log service. They contain a signature in addition to the login.
#include <QJsonDocument>

#include "account/accountnetconfig.h"
#include "base/crypto/random.h"
#include "net/classic/cloudnetbase.h"
#include "net/signature.h"

static const Request CalendarVip = Request("CloudNetBase::queryCalendarVIP", "/quelby-log-api/vip/check")
                                       .login(Request::Login::HasToken)
                                       .headers(Request::HeaderSet::None)
                                       .envelope(Request::Envelope::None)
                                       .unusableAnswer(net::Unusable);

void CloudNetBase::fillLogHttpHead(Headers& headers, Headers& params, bool json, CloudUploadHeaderEx uploadSrc,
                                   XYunSvcTypeHeaderEx svcType) {
    constexpr int RandomLength = 16;
    const NetConfigValues config = AccountNetConfig::instance()->values();
    fillHttpHead(headers, json, uploadSrc, svcType);
    headers.remove("x-yun-uni");

    headers["QUELBY-SIGN"] = net::logSignature(params, config.logServiceKey, randomText(RandomLength, LettersAndDigits),
                                               net::WithoutParams::Digest);
    headers["QUELBY-CLIENT"] = "0020105";
    headers["QUELBY-DEVICE"] = config.deviceId + "-ENDIN";
    headers["c-System"] = config.system;
    headers["c-Network"] = "PC";
    headers["c-Client-Version"] = config.clientVersion;
}

bool CloudNetBase::queryCalendarVIP(int& vip) {
    constexpr int Answered = 200;
    if (!haveToken()) return true;
    Headers params{{"userId", m_accountData.userDomainId}};
    Call call(QJsonObject{{"userId", m_accountData.userDomainId}});
    fillLogHttpHead(call.headers, params, true, NoUploadSource, PlainService);
    call.to(AccountNetConfig::instance()->values().logServiceUrl).reading([&](const Reply& reply) {
        const QJsonObject answer = QJsonDocument::fromJson(reply.text.toUtf8()).object();
        if (!answer.contains("code")) return net::Unusable;
        const QJsonObject data = answer["data"].toObject();
        if (answer["code"].toInt() == Answered && !data.isEmpty()) vip = data["vip"].toInt();
        return net::Success;
    });
    return send(CalendarVip, call) != net::Success;
}
