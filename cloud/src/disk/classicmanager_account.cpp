#include "account/accountmanager.h"
#include "base/log.h"
#include "base/text/redact.h"
#include "disk/classicmanager.h"
#include "net/spaces/cloudsafeboxnet.h"

// Stores the text in `out`. Returns 0, or 1 if the text is empty: pages expect these numbers.
static int given(QString& out, const QString& text) {
    out = text;
    return text.isEmpty() ? 1 : 0;
}

int ClassicManager::h5SafeBoxEncrypt(const QString& password, QString& out, int kind, QString publicKey) {
    return given(out, CloudSafeBoxNet::encryptedPassword(password, kind, publicKey));
}

int ClassicManager::h5GetCloudDynamicEncryptPwd(const QString& text, QString& out, int) {
    return given(out, CloudNet::cloudDynamicEncryptPwd(text));
}

int ClassicManager::h5GetCloudDynamicAuthentication(const QString& text, QString& out) {
    return given(out, CloudNet::cloudDynamicAuthentication(text));
}

int ClassicManager::h5AesEncrypt(const QString& text, QString& out, const QByteArray& key, const QByteArray& iv) {
    return given(out, CloudNet::AesEncrypt(text, key, iv));
}

int ClassicManager::h5GetAccountLoginInfo(const QString& account, QString& token, qint64& value) {
    AccountLogin::AccountData data;
    if (!AccountManager::instance()->getAccountInfo(account, data)) return 1;
    token = data.token;
    value = data.noticeId;
    return 0;
}

int ClassicManager::h5SetSafeBoxSession(const QString& account, const QString& session, const QString& time,
                                        qint64 value) {
    return CloudSafeBoxNet::setSafeBoxSession(account, session, time, value);
}

int ClassicManager::isSupportSim(const QString& account) {
    CloudSafeBoxNet client(account);
    const qint64 code = client.login();
    if (code == net::Success) return client.isSupportSim(account);
    CLOUD_LOG(level::critical) << " CloudNet.login return failure, name = " << AccountDesensitization(account)
                               << ", err = " << code;
    return int(code);
}

qint64 ClassicManager::docPreviewLoginReport(const QString& account, bool online) {
    qint64 code;
    const auto client = personalNet(account, code);
    return client ? client->docPreviewLoginReport(online) : net::Failed;
}
