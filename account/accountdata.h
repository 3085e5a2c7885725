#pragma once
// The login of one account, as a value: copied between threads, never shared.
#include <QAtomicInt>
#include <QDateTime>
#include <QString>
#include <QVector>

#include "base/api.h"
#include "base/results.h"

struct CLOUD_API RouterAddr {
    QString hashName;
    QString modName;  // personal, family, shareGroup, group, album, mount, vrex; compared without case
    QString httpUrl;
    QString httpsUrl;
};

namespace AccountLogin {

struct CLOUD_API AccountData {
    QString userName;   // the account; key of the login caches
    QString loginName;  // what the user typed
    QString password;   // only kept for the web sign-in of test environments
    QString token;      // empty while not logged in
    // Tells this login from all others, for a service may give the same token again. AccountManager numbers
    // them; 0 stands for none.
    quint64 loginId = 0;
    QString deviceId;
    int noticeId = 0;         // the service's number of the user; the host and its pages get it
    QAtomicInt needLogin{1};  // 1: the login is missing or no longer valid
    int cutoverStatus = 0;
    int belongsPlatform = 0;
    int userAssetFlag = 0;  // 2 asks for an MD5 beside the upload's hash
    QString userDomainId;
    QString provinceCode;
    QString areaCode;
    QString accountType;
    QString mountHashAlgorithm;  // of the mounted drive; empty stands for SHA1
    QDateTime loginTime;
    QVector<RouterAddr> routes;
    QString safeBoxSessionId;
    QString safeBoxSessionTime;
    qint64 safeBoxSessionNumber = 0;

    QString getCloudAccountType() const { return accountType; }
};

// What a login ends with. Other codes of the service, and transport errors, pass unchanged.
enum LoginCode : qint64 {
    LoginSucceeded = result::Success,
    LoginFailed = result::Failed,          // an answer that can't be read
    PasswordNeeded = result::LoginNeeded,  // nobody gave a password, and none is remembered
    ServiceFault = 9999,
    WrongPassword = 1010001,  // or an unknown account: the service tells them apart to nobody
    AccountLocked = 1010002,
};

class CLOUD_API LoginResult {
public:
    qint64 getNumCode() const { return code; }
    void setNumCode(qint64 value) { code = value; }
    QString message;
    bool unreachable = false;  // the service didn't answer
    bool undecided = false;    // it has said neither yes nor no: asked again, it may
    bool needsPerson = false;  // nobody else can log the account in

private:
    qint64 code = LoginFailed;
};

}  // namespace AccountLogin
