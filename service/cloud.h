#pragma once
// A cloud service in one process, for tests, benchmarks and the host's demo: it speaks the real protocols
// over loopback, keeps accounts and files, refuses what is wrong, and fails when asked to.
//
//     Cloud service;                        // with one account, Cloud::Account and Cloud::Password
//     setExtraCaFile(service.caFile());     // its certificates are its own
//
// Every function may be called from any thread while requests run. The service ends with the object: open
// connections are closed, its folder is removed unless it was given.
#include <QByteArray>
#include <QJsonObject>
#include <QMap>
#include <QString>
#include <QStringList>
#include <memory>

#include "service/accounts.h"
#include "service/drive.h"
#include "service/faults.h"
#include "service/logs.h"
#include "service/members.h"
#include "service/skins.h"

constexpr qint64 operator""_MiB(unsigned long long n) { return qint64(n) << 20; }
constexpr qint64 operator""_GiB(unsigned long long n) { return qint64(n) << 30; }

class Cloud {
public:
    static constexpr char Account[] = "13800001234";
    static constexpr char Password[] = "correct horse";

    struct Options {
        QString folder;        // for the files' bytes; a temporary one when empty
        quint16 httpPort = 0;  // of the main addresses; 0 takes free ones
        quint16 httpsPort = 0;
    };
    Cloud() : Cloud(Options()) {}
    explicit Cloud(const Options& options);
    ~Cloud();

    // Addresses: scheme, host and port, no closing slash. Logins, user requests and the XML interfaces are at
    // the main ones; the modules' own are told by the route policy.
    QString http() const;
    QString https() const;
    QString caFile() const;  // the authority to trust, in PEM form
    // The members of the client's network configuration that depend on this service.
    QJsonObject clientSettings() const;

    // Addresses of the same service under a certificate that no client may accept.
    QString httpsExpired() const;
    QString httpsForAnotherHost() const;

    void addAccount(const QString& name, const QString& password, const AccountDetails& details = {});
    void changeAccount(const QString& name, const std::function<void(AccountDetails&)>& change);
    QString login(const QString& name = Account);             // a fresh token, without a request
    QByteArray authorisation(const QString& name = Account);  // a header's value with such a token
    void endLogins(const QString& name = {});                 // every token is refused from now on

    // Files. Those of the first account's disk have the short way; others go through their drive.
    Drive drive(const QString& account = Account);
    Drive mounted(const QString& account = Account);  // switched on
    Drive safeBox(const QString& account = Account);
    // A family's or group's. Made when first named; its members are those of the last call.
    Drive family(const QString& name, const Members& members = {{Account, Member::Owner}});
    Drive familyPart(const QString& name, const char* part);  // "albums" or "music", once the family is there
    Drive group(const QString& name, const Members& members = {{Account, Member::Owner}});
    Drive shared(const QString& id, const QStringList& members = {Account});  // either; all may write
    QString familyId(const QString& name) const;
    QString groupId(const QString& name) const;
    void setPlatform(const QString& communityId, int platform);  // as its details tell; 0 at first
    void put(const QString& path, const QByteArray& bytes) { drive().put(path, bytes); }
    void put(const QString& path, qint64 size, quint64 seed = 1) { drive().put(path, size, seed); }
    QByteArray read(const QString& path) { return drive().read(path); }
    FileTree tree() { return drive().tree(); }

    // Addresses for file bytes, without the request that would ask for them.
    enum Scheme { Http, Https };
    QString downloadAddress(const QString& path, Scheme scheme = Http);
    struct Upload {
        QString id;
        QStringList addresses;     // PUT or POST, one a part
        QStringList cdnAddresses;  // likewise; want "&yun-sid=" added
        QString address;           // POST from an offset on, with uploadtaskID = id and the account's login
    };
    Upload newUpload(qint64 size, qint64 partSize = 0, Scheme scheme = Http);  // 0: a single part
    Upload addressesOf(const QString& id, Scheme scheme = Http);               // new ones of an upload
    // Makes a file of what has arrived; false while something is missing.
    bool finishUpload(const QString& id, const QString& path);
    void expireAddresses();  // all that were given out so far

    QString openSafeBox(const QString& account = Account);  // the session that its requests carry
    void closeSafeBoxes();                                  // every session is refused from now on

    bool isPresent(const QString& account = Account) const;  // as its client has reported last

    QVector<SentLog> logsSent() const;  // by clients, of their own doings

    // How far its clock is ahead of this machine's: the "Date" of its answers, and the times of what comes into being.
    void setClock(qint64 seconds);

    // How many times a batch task is still reported as running when it's asked for; 0 at first.
    void keepTasksRunning(int answers);

    void offerSkin(const OfferedSkin& skin);
    void setGreyStatus(int status);  // other than 0: the clients' pages are to be grey

    // Trouble. Each call adds to what was asked for before; clearFaults() ends all of it.
    void fail(int httpStatus, const Requests& requests);
    void failNth(const QString& path, int n, int httpStatus) { fail(httpStatus, {path, {}, n}); }
    // In the interface's own way: the answer holds this result code.
    void refuse(const QString& code, const Requests& requests, const QString& message = "as the test asked");
    void errorPage(const Requests& requests);  // status 200, but a page of some proxy
    // Something happens when the request has come, and before it is served: a test does it.
    void before(const Requests& requests, const std::function<void()>& step);
    void after(const Requests& requests, const std::function<void()>& step);  // and before the answer goes out
    void loseAnswer(const Requests& requests);  // the work is done, the connection just ends
    // The work is done, but this comes back: the page of a gateway that has waited too long, or half of what was wanted.
    void replaceAnswer(int httpStatus, const QByteArray& body, const Requests& requests);
    void repeat(const Requests& requests);  // as if something on the way had sent them twice
    // The work is done when the client has long given up, and perhaps asked again. For calls, not for bytes.
    void delay(int milliseconds, const Requests& requests);
    void changeHeader(const QByteArray& name, const QByteArray& value,
                      const Requests& requests);  // null removes
    // The answer to a batch doesn't mention its nth file, though the work is done.
    void leaveOut(int nth, const Requests& requests);
    void forgetUploads();                        // the first account's that were begun and not completed
    void damage(const Requests& requests = {});  // one byte of the download is wrong
    // The connection that carries the byte after these ends; counted over all requests that fit.
    void cutAfter(qint64 bytes, const Requests& requests = {});
    void resetAfter(qint64 bytes, const Requests& requests = {});
    void stallAfter(qint64 bytes, const Requests& requests = {});  // until the client gives up
    void slow(qint64 bytesPerSecond, const Requests& requests = {{}, {}, 1, Requests::Always});  // each connection
    void answerRangeWithWholeFile(const Requests& requests = {{}, {}, 1, Requests::Always});
    int connectionsEnded() const;  // by the last three, as long as they aren't cleared
    void clearFaults();
    void dropConnections();  // idle ones too

    // What has come in since the start or since forgetRequests().
    struct Seen {
        QString method, path, module;
        QMap<QByteArray, QByteArray> headers;  // names in lower case
        QByteArray body;                       // without file bytes
        int status = 0;
        bool secure = false;
    };
    int requests(const QString& path = {}) const;      // how many had this in their path
    QList<Seen> seen(const QString& path = {}) const;  // the last thousand
    void forgetRequests();

    // Every token, session and key that was handed out, and every account in full: none of it belongs in a
    // log.
    QStringList secretsHandedOut() const;

private:
    class Running;
    std::unique_ptr<Running> running;
};
