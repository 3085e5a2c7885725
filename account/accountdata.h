#pragma once
// The login of one account. Threads don't share it: each has its own copy.
#include <QAtomicInt>
#include <QDateTime>
#include <QString>
#include <QVector>

#include "base/api.h"
#include "base/results.h"

struct CLOUD_API RouterAddr {
    QString hashName;
    QString modName;  // module of the service, such as personal, family, shareGroup, group, album, mount
    QString httpUrl;
    QString httpsUrl;
};

namespace AccountLogin {

struct CLOUD_API AccountData {
    QString userName;   // the account's name at the service
    QString loginName;  // what the user typed to log in
    // For loginAccount(). A success clears it, except in test environments: there, web pages are opened with it.
    QString password;
    QString token;  // empty while not logged in
    // AccountManager gives each login its own number; 0: none. A token can't tell logins apart, because the service may
    // give the same one again.
    quint64 loginId = 0;
    QString deviceId;
    int noticeId = 0;         // the user's id (MailAccount); the host's pages name an account by it
    QAtomicInt needLogin{1};  // 1: the login is missing or no longer valid
    int cutoverStatus = 0;
    int belongsPlatform = 0;
    int userAssetFlag = 0;  // 2: uploads need an MD5 beside their usual hash
    QString userDomainId;
    QString provinceCode;
    QString areaCode;
    QString accountType;
    QString mountHashAlgorithm;  // for files of the mounted drive; empty: SHA1
    QDateTime loginTime;
    QVector<RouterAddr> routes;
    QString safeBoxSessionId;
    QString safeBoxSessionTime;
    qint64 safeBoxSessionNumber = 0;

    QString getCloudAccountType() const { return accountType; }
};

// Results of a login. Other codes of the service, and errors of the connection, are passed on unchanged.
enum LoginCode : qint64 {
    LoginSucceeded = result::Success,
    LoginFailed = result::Failed,          // for example, the answer can't be read
    PasswordNeeded = result::LoginNeeded,  // the user has to log in again, for example because no password is known
    ServiceFault = 9999,
    WrongPassword = 1010001,  // or an unknown account: the service doesn't tell which
    AccountLocked = 1010002,
};

class CLOUD_API LoginResult {
public:
    qint64 getNumCode() const { return m_code; }
    void setNumCode(qint64 value) { m_code = value; }
    QString message;
    bool unreachable = false;  // the service didn't answer
    bool undecided = false;    // the service has neither accepted nor refused the login; another try may help
    bool needsPerson = false;  // the library can't log the account in by itself: the user has to

private:
    qint64 m_code = LoginFailed;
};

}  // namespace AccountLogin
