#pragma once
// A cloud service in one process, for tests, benchmarks and the host's demo. It speaks the real protocols on loopback,
// keeps accounts and files, and refuses wrong requests. A test can also make it fail.
//
//     Cloud service;                        // has one account: Cloud::Account with Cloud::Password
//     setExtraCaFile(service.caFile());     // lets the library trust the service's certificates
//
// Thread-safe. The destructor closes all connections and deletes the cloud's files. If the caller has set
// Options::folder, this folder itself stays.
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
        QString folder;                    // for the files' bytes; empty: a temporary folder
        quint16 httpPort = 0;              // port of http(); 0 stands for any free port
        quint16 httpsPort = 0;             // port of https(); 0 stands for any free port
        QByteArray address = "127.0.0.1";  // the IPv4 address on which the service listens
    };
    Cloud() : Cloud(Options()) {}
    explicit Cloud(const Options& options);
    ~Cloud();

    // The main addresses: scheme, host and port, without a slash at the end. Clients use them for the login, for
    // requests about the user and for the classic API's XML. After the login they ask for the other modules' addresses.
    QString http() const;
    QString https() const;
    QString caFile() const;  // path of the certificate (PEM) that clients have to trust
    // Returns the part of a client's network configuration that depends on this service: addresses and secrets.
    QJsonObject clientSettings() const;

    // Two more https addresses of this service, with wrong certificates. Clients must refuse to connect to them.
    QString httpsExpired() const;
    QString httpsForAnotherHost() const;

    void addAccount(const QString& name, const QString& password, const AccountDetails& details = {});
    void changeAccount(const QString& name, const std::function<void(AccountDetails&)>& change);
    QString login(const QString& name = Account);             // logs in without a request; returns the new token
    QByteArray authorisation(const QString& name = Account);  // logs in, too; returns an Authorization header's value
    void endLogins(const QString& name = {});                 // ends the account's logins; without a name all logins

    // Files. Each space has a Drive. For the personal disk of Cloud::Account there are also put(), read() and tree().
    Drive drive(const QString& account = Account);
    Drive mounted(const QString& account = Account);  // also switches the mounted drive on for the account
    Drive safeBox(const QString& account = Account);
    // Return the drive of a family or group. If there is none with this name, it is created. Each call replaces its
    // members.
    Drive family(const QString& name, const Members& members = {{Account, Member::Owner}});
    Drive familyPart(const QString& name, const char* part);  // `part` is "albums" or "music"; the family must exist
    Drive group(const QString& name, const Members& members = {{Account, Member::Owner}});
    // Returns the drive of the space with this id. Clients see this space both as a family and as a group. All members
    // may write there. If the space doesn't exist, it is created. Each call replaces its members.
    Drive shared(const QString& id, const QStringList& members = {Account});
    QString familyId(const QString& name) const;
    QString groupId(const QString& name) const;
    // Sets by which API clients upload to this family or group. 1 to 3: the PDS API. 0, as at first: the classic API.
    void setPlatform(const QString& communityId, int platform);
    void put(const QString& path, const QByteArray& bytes) { drive().put(path, bytes); }
    void put(const QString& path, qint64 size, quint64 seed = 1) { drive().put(path, size, seed); }
    QByteArray read(const QString& path) { return drive().read(path); }
    FileTree tree() { return drive().tree(); }

    // Addresses for the bytes of files. Clients get them by a request, tests by these functions.
    enum Scheme { Http, Https };
    QString downloadAddress(const QString& path, Scheme scheme = Http);
    struct Upload {
        QString id;
        QStringList addresses;     // one for each part, for PUT or POST
        QStringList cdnAddresses;  // the same through a CDN; the client has to add "&yun-sid=USER-TIME-NUMBER"
        QString address;  // for a POST of the bytes that are missing; needs a login and the header "uploadtaskID: id"
    };
    Upload newUpload(qint64 size, qint64 partSize = 0, Scheme scheme = Http);  // partSize 0: a single part
    Upload addressesOf(const QString& id, Scheme scheme = Http);               // new addresses for a begun upload
    // Turns an upload into a file of Cloud::Account. Returns false if the upload is unknown or bytes are missing.
    bool finishUpload(const QString& id, const QString& path);
    void expireAddresses();  // makes all existing addresses for file bytes invalid

    QString openSafeBox(const QString& account = Account);  // needs no password; returns the session id for requests
    void closeSafeBoxes();                                  // ends the safe-box sessions of all accounts

    bool isPresent(const QString& account = Account) const;  // whether a client of the account says that it is online

    QVector<SentLog> logsSent() const;  // archives with log files that clients have sent

    // Sets how many seconds the service's clock is ahead of this machine's. The service uses it for the "Date" of its
    // answers and for the times of files.
    void setClock(qint64 seconds);

    // Clients delete, move or copy many files by one request, and then ask for the result. Sets how many times the
    // service first answers that it is still at work. 0 at first.
    void keepTasksRunning(int answers);

    void offerSkin(const OfferedSkin& skin);
    void setGreyStatus(int status);  // other than 0: clients show their pages in grey

    // Faults. Each function with the parameter `requests` adds a fault that affects these requests. clearFaults() ends
    // all faults.
    void fail(int httpStatus, const Requests& requests);
    void failNth(const QString& path, int n, int httpStatus) { fail(httpStatus, {path, {}, n}); }
    // Answers with this result code in the body, as the service itself does when it refuses a request. Has no effect on
    // requests whose answers have no result code, such as downloads.
    void refuse(const QString& code, const Requests& requests, const QString& message = "as the test asked");
    void errorPage(const Requests& requests);  // answers with status 200 and an HTML page, as some proxies do
    // before() calls `step` when a request has arrived, and then does the work. after() does the work, calls `step` and
    // then sends the answer.
    void before(const Requests& requests, const std::function<void()>& step);
    void after(const Requests& requests, const std::function<void()>& step);
    void loseAnswer(const Requests& requests);  // does the work, then closes the connection without an answer
    // Does the work, but sends this answer instead, for example the error page of a gateway.
    void replaceAnswer(int httpStatus, const QByteArray& body, const Requests& requests);
    // Does the work twice, as if a proxy had sent the request twice. Not for requests that transfer file bytes.
    void repeat(const Requests& requests);
    // Closes the connection at once, but does the work only after this time. By then the client may have sent the
    // request again. Not for requests that transfer file bytes.
    void delay(int milliseconds, const Requests& requests);
    // Changes or adds a header of the answer. A null value removes the header.
    void changeHeader(const QByteArray& name, const QByteArray& value, const Requests& requests);
    // Does the work of a batch request, but leaves the nth file out of the answer. The first file is 1.
    void leaveOut(int nth, const Requests& requests);
    // Plays a service whose computers learn of new folders late: for this time after a folder was created, requests that
    // name it are refused, as if it didn't exist. Only the list of the folder above shows it.
    void agreeLate(int milliseconds);
    void forgetUploads();  // drops all unfinished uploads of Cloud::Account
    // Returns whether an upload with this file name has all its bytes, and only has to be reported as complete.
    bool isSent(const QString& account, const QString& name) const;
    void damage(const Requests& requests = {});  // changes one byte of a download
    // End a connection after this many bytes: by closing it, by a reset, or by sending and reading nothing more until
    // the client gives up. The bytes are counted over all affected requests.
    void cutAfter(qint64 bytes, const Requests& requests = {});
    void resetAfter(qint64 bytes, const Requests& requests = {});
    void stallAfter(qint64 bytes, const Requests& requests = {});
    // Limits the speed of each connection, not their sum.
    void slow(qint64 bytesPerSecond, const Requests& requests = {{}, {}, 1, Requests::Always});
    void answerRangeWithWholeFile(const Requests& requests = {{}, {}, 1, Requests::Always});
    int connectionsEnded() const;  // by cutAfter(), resetAfter() and stallAfter() since the last clearFaults()
    void clearFaults();
    void dropConnections();  // closes all connections now, also idle ones

    // The requests that the service has received since its start or since the last forgetRequests().
    struct Seen {
        QString method, path, module;
        QMap<QByteArray, QByteArray> headers;  // names in lower case
        QByteArray body;                       // empty for requests that transfer file bytes
        int status = 0;                        // 0 if the client got no answer
        bool secure = false;
    };
    // requests() returns the number of requests whose path contains this text. seen() returns these requests, but only
    // looks at the last thousand.
    int requests(const QString& path = {}) const;
    QList<Seen> seen(const QString& path = {}) const;
    void forgetRequests();

    // Returns all tokens, session ids and other secrets of this service, and all account names. None of them may appear
    // in a log.
    QStringList secretsHandedOut() const;

private:
    class Running;
    std::unique_ptr<Running> m_running;
};
