#pragma once
// The link to one companion process, for all that the links have in common.
//
// Both sides publish the port that they listen on in a shared text, and the companion signals an event when it is
// ready. Two threads work for a link. "keeper" waits for that signal, looks once a second whether a companion has come
// or gone, and checks every five seconds whether it still answers; its exchanges never overlap. "news" does what the
// companion's messages ask for, one after the other in the order in which they came. The companion has its answer by
// then: it waits for nobody here, unless it says more than the host takes in, and nobody here waits for it, except who
// calls a command.
//
// A derived class says what its companion may ask and calls open() in the last line of its constructor, close() in the
// first one of its destructor. Any thread may call the public members.
#include <QMap>
#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <mutex>

#include "base/api.h"
#include "base/ipc/crpcmanager.h"
#include "base/log.h"
#include "links/linkreply.h"

class NamedEvent;
class ThreadPool;
class syncShareMemory;

// Whose spellings a message about an account has.
enum class AccountKeys { Backup, Sync, Mount, Service };

class CLOUD_API CompanionLink : public CRpcManager {
    Q_OBJECT
public:
    ~CompanionLink() override;

    // Hand an account's login to the companion, or say that it has logged out. 0: the companion took it.
    // One that didn't answer hears it again, as soon as it does.
    int logonAccount(const QString& account);
    int updateAccount(const QString& account) { return sendAccountData(account, QStringLiteral("updateAccount")); }
    int logoutAccount(const QString& account);

    // A companion has been there. Until then commands fail at once, and whoever it will be gets the login by itself.
    bool hasMetPeer() const { return m_hasMetPeer; }
    // The first look around is over: whoever was there by then, and answers, is linked.
    bool hasLooked() const { return m_hasLooked; }

    // How often all links look and check. For tests, before a link is made.
    struct Pace {
        std::chrono::milliseconds look{1000}, check{5000};
    };
    static void setPace(const Pace& pace);

Q_SIGNALS:
    void sigResponse(void* socketHandle, QByteArray data);
    void sigEventNotifier();  // a companion is there, perhaps a new one

public Q_SLOTS:
    void onconnected(QString address, ushort port);
    void onProcessRequire(void* socketHandle);
    void onResponse(void* socketHandle, QByteArray data);

protected:
    struct Facts {
        const char* zone;  // the class, for the log
        AccountKeys accountKeys;
        const char* ownPort = nullptr;  // the names of shared texts and of the event; none: the host says where it is
        const char* peerPort = nullptr;
        const char* transferInfo = nullptr;
        const char* readyEvent = nullptr;
    };
    explicit CompanionLink(const Facts& facts);
    void open();
    void close();

    // What changes something is heard out: a companion that is late does it all the same, and whoever was told that it has
    // failed would ask for it twice. One that is known to hang isn't even sent it. The millisecond tells this limit from the
    // usual one.
    static constexpr std::chrono::milliseconds HeardOut{UsualLimit + std::chrono::milliseconds(1)};

    // A command: its word and its object. Blocks. What went wrong stands in the log, under the name of
    // the calling member.
    LinkReply ask(const QString& word, const QJsonObject& body, std::chrono::milliseconds limit = UsualLimit,
                  const char* caller = __builtin_FUNCTION());
    LinkReply askPlain(const QString& word, std::chrono::milliseconds limit = UsualLimit,
                       const char* caller = __builtin_FUNCTION());  // nothing behind the word
    int checkOnline() { return askOnline(false, "checkOnline"); }

    // What the companion may say. A push is answered, then worked on by "news". One whose body is no JSON
    // object is neither, unless it is always answered.
    using Work = std::function<void(const QJsonObject& body, const QString& text)>;
    enum class Answered { WhenReadable, Always };
    void onPush(const QString& word, Work work, Answered answered = Answered::WhenReadable);
    // A question is answered on the thread "links": without blocking. Null: no answer, the connection closes.
    using Reply = std::function<QByteArray(const QString& text, const QString& request)>;
    void onQuestion(const QString& word, Reply reply);
    static QByteArray success(const QJsonValue& var = QJsonObject());

    // What companions say alike.
    QByteArray loginFor(const QString& text);  // the answer to "updateToken"
    static void showBubble(const QJsonObject& body);

    // On "keeper". The companion's port is set by then.
    virtual void meetPeer() {}                    // a new one is there
    virtual void greetPeer() {}                   // hands it the current login; again, if it didn't answer that
    virtual void checkPeer(bool /*isOnline*/) {}  // every five seconds since then
    bool owesLogin() const { return m_owesLogin; }
    virtual bool isOnlineAnswer(const QByteArray& request, const QByteArray& answer) const { return answer == request; }
    virtual void noteLogin(const QString& /*account*/, bool /*isLogon*/) {}  // before the companion is told

    // A companion that doesn't answer now may be well: this process ends, or can't even reach itself.
    bool isSilenceOwn() const { return isClosing() || m_onlineResults[true] != 0; }
    SpdlogStream logLine(level::Level lineLevel, const char* member, const char* file = __builtin_FILE(),
                         int line = __builtin_LINE()) const;

private:
    using Handler = std::function<void(void* socketHandle, const QString& text, const QString& request)>;

    LinkReply exchange(const QByteArray& request, std::chrono::milliseconds limit, const char* caller);
    int checkSelfOnline() { return askOnline(true, "checkSelfOnline"); }
    int askOnline(bool toSelf, const char* caller);
    int sendAccountData(const QString& account, const QString& word);
    void repeatLogout();
    int sendLogout(const QString& account, int loginsBefore);
    void refuse(void* socketHandle, const QString& summary);
    bool readObject(const QString& text, const QString& word, QJsonObject& object) const;

    // All of these on "keeper".
    void keep();
    void connectStep();
    void look();
    void check();
    void publishPortAgain();
    bool isClosing() const;
    bool isUnmetCompanionAt(quint16 port);
    quint16 publishedPeerPort();

    const Facts m_facts;
    syncShareMemory* m_selfPortMemory = nullptr;
    syncShareMemory* m_peerPortMemory = nullptr;
    syncShareMemory* m_transferInfoMemory = nullptr;  // only held open: others write and read it
    QMap<QString, Handler> m_rpcCommands;             // complete before the link opens
    std::shared_ptr<NamedEvent> m_ready;
    ThreadPool* m_keeper = nullptr;
    ThreadPool* m_news = nullptr;
    std::atomic<bool> m_hasLooked{false}, m_hasMetPeer{false}, m_isClosed{false};
    std::atomic<bool> m_owesLogin{false};  // the companion didn't answer when it was told of one
    std::mutex m_logoutMutex;              // guards the next two
    QString m_owedLogout;                  // of the account whose logout was the last word, and went unheard
    int m_loginsTold = 0;
    std::atomic<int> m_onlineResults[2]{{0}, {0}};  // of the companion, of the own end (true)
    // The rest is the keeper's.
    quint16 m_metPort = 0;
    quint16 m_triedPort = 0;  // published, but nobody answered there
    std::chrono::steady_clock::time_point m_lastCheck;
};
