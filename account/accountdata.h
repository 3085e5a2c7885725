#pragma once
// The login of one account, as a value: copied between threads, never shared.
#include <QAtomicInt>
#include <QDateTime>
#include <QString>
#include <QVector>

struct RouterAddr {
    QString hashName;
    QString modName;  // personal, family, shareGroup, group, album, mount, vrex; compared without case
    QString httpUrl;
    QString httpsUrl;
};

namespace AccountLogin {

struct AccountData {
    QString userName;   // the account; key of the login caches
    QString loginName;  // what the user typed
    QString password;   // only kept for the web sign-in of test environments
    QString token;      // empty while not logged in
    QString deviceId;
    int noticeId = 0;          // travels in the login-expired notice
    QAtomicInt needLogin{1};   // 1: the login is missing or no longer valid
    int cutoverStatus = 0;
    int belongsPlatform = 0;
    int userAssetFlag = 0;  // 2 asks for an MD5 beside the upload's hash
    QString userDomainId;
    QString provinceCode;
    QString areaCode;
    QString accountType;
    QDateTime loginTime;
    QVector<RouterAddr> routes;
    QString safeBoxSessionId;
    QString safeBoxSessionTime;
    qint64 safeBoxSessionNumber = 0;

    QString getCloudAccountType() const { return accountType; }
};

class LoginResult {
public:
    qint64 getNumCode() const { return code; }
    void setNumCode(qint64 value) { code = value; }
    QString message;

private:
    qint64 code = 1;
};

}  // namespace AccountLogin
