#pragma once
// The link to one companion process. This base class has what the links to all companions have in common.
//
// Both sides publish the port that they listen on in a shared text. The companion also signals an event when it is
// ready. Two threads work for a link:
// - "keeper" waits for that event. Once a second it looks whether a new companion has published its port, and every
//   five seconds it checks whether the companion still answers. It does all this one after the other.
// - "news" does what the companion's messages ask for, in the order in which they came. The companion gets its answer
//   without waiting for that. Only if too many messages are waiting, its answer is delayed.
//
// A derived class registers the companion's messages in its constructor and calls open() in the last line. In the first
// line of its destructor it calls close(). Any thread may call the public members.
//
// CCloudMountZone is different: it doesn't call open() and only sends commands. The host tells it the companion's port
// by setConnectPort(). Its commands work although hasMetPeer() stays false.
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

// Companions expect different names for an account's facts. This tells which names a message uses.
enum class AccountKeys { Backup, Sync, Mount, Service };

class CLOUD_API CompanionLink : public CRpcManager {
    Q_OBJECT
public:
    ~CompanionLink() override;

    // These tell the companion that an account has logged in or out. They return 0 if it has accepted that. If it
    // doesn't answer, it is told again as soon as it answers.
    int logonAccount(const QString& account);
    int updateAccount(const QString& account) { return sendAccountData(account, QStringLiteral("updateAccount")); }
    int logoutAccount(const QString& account);

    // True once a companion has been found. Until then commands fail at once. When one is found, it is sent the current
    // login automatically.
    bool hasMetPeer() const { return m_hasMetPeer; }
    // True after the link has looked for a companion for the first time, even if it has found none.
    bool hasLooked() const { return m_hasLooked; }

    // How often all links look for a companion, and how often they check whether it answers. Tests set this before they
    // create a link.
    struct Pace {
        std::chrono::milliseconds look{1000}, check{5000};
    };
    static void setPace(const Pace& pace);

Q_SIGNALS:
    void sigResponse(void* socketHandle, QByteArray data);
    void sigEventNotifier();  // a companion is ready, perhaps not the same one as before

public Q_SLOTS:
    void onconnected(QString address, ushort port);
    void onProcessRequire(void* socketHandle);
    void onResponse(void* socketHandle, QByteArray data);

protected:
    struct Facts {
        const char* zone;  // name of the class
        AccountKeys accountKeys;
        // Names of the shared texts and of the event that open() uses.
        const char* ownPort = nullptr;
        const char* peerPort = nullptr;
        const char* transferInfo = nullptr;
        const char* readyEvent = nullptr;
    };
    explicit CompanionLink(const Facts& facts);
    void open();
    void close();

    // The time limit for commands that change something. Unlike UsualLimit, it isn't shortened after a failed check.
    // Otherwise a command could seem to have failed while a slow companion still carries it out, and the user would
    // repeat it. But if a second check shows that the companion hangs, the command isn't sent. The code recognizes
    // these commands by the extra millisecond.
    static constexpr std::chrono::milliseconds HeardOut{UsualLimit + std::chrono::milliseconds(1)};

    // Sends a command, which is a word and a JSON object, and blocks until the companion has answered. Failures are
    // logged under the name of the calling member.
    LinkReply ask(const QString& word, const QJsonObject& body, std::chrono::milliseconds limit = UsualLimit,
                  const char* caller = __builtin_FUNCTION());
    LinkReply askPlain(const QString& word, std::chrono::milliseconds limit = UsualLimit,
                       const char* caller = __builtin_FUNCTION());  // sends a command without a JSON object
    int checkOnline() { return askOnline(false, "checkOnline"); }

    // Registers a message that the companion may send. The companion gets its answer, and `work` runs on the thread
    // "news". If the message has no JSON object, `work` doesn't run, and the connection is closed without an answer.
    // With Answered::Always, the companion gets an answer even then.
    using Work = std::function<void(const QJsonObject& body, const QString& text)>;
    enum class Answered { WhenReadable, Always };
    void onPush(const QString& word, Work work, Answered answered = Answered::WhenReadable);
    // Registers a question that the companion may ask. `reply` runs on the thread "links", so it must not block. If it
    // returns a null text, the connection is closed without an answer.
    using Reply = std::function<QByteArray(const QString& text, const QString& request)>;
    void onQuestion(const QString& word, Reply reply);
    static QByteArray success(const QJsonValue& var = QJsonObject());

    // Messages that several companions send.
    QByteArray loginFor(const QString& text);  // the answer to "updateToken"
    static void showBubble(const QJsonObject& body);

    // The next three are called on the thread "keeper", when the companion's port is known.
    virtual void meetPeer() {}                    // a new companion is ready
    virtual void greetPeer() {}                   // sends the current login; called again if there was no answer
    virtual void checkPeer(bool /*isOnline*/) {}  // called every five seconds
    bool owesLogin() const { return m_owesLogin; }
    virtual bool isOnlineAnswer(const QByteArray& request, const QByteArray& answer) const { return answer == request; }
    // logonAccount() and logoutAccount() call this on their caller's thread, before they tell the companion.
    virtual void noteLogin(const QString& /*account*/, bool /*isLogon*/) {}

    // Returns whether it may be this process's own fault that the companion doesn't answer: this process is ending, or
    // can't even reach its own port.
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

    // These run only on the thread "keeper".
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
    syncShareMemory* m_transferInfoMemory = nullptr;  // only kept open, so that it exists for the companion
    QMap<QString, Handler> m_rpcCommands;             // by the message's name; all are added before open()
    std::shared_ptr<NamedEvent> m_ready;
    ThreadPool* m_keeper = nullptr;
    ThreadPool* m_news = nullptr;
    std::atomic<bool> m_hasLooked{false}, m_hasMetPeer{false}, m_isClosed{false};
    std::atomic<bool> m_owesLogin{false};  // the companion still has to be told of a login
    std::mutex m_logoutMutex;              // guards m_owedLogout and m_loginsTold
    QString m_owedLogout;                  // the account whose logout the companion still has to be told of
    int m_loginsTold = 0;
    // Results of the last checks, 0 for a good answer. [false]: the companion's port; [true]: this process's own port.
    std::atomic<int> m_onlineResults[2]{{0}, {0}};
    // Only the thread "keeper" uses the members below.
    quint16 m_metPort = 0;
    quint16 m_triedPort = 0;  // the port at which isUnmetCompanionAt() has looked last
    std::chrono::steady_clock::time_point m_lastCheck;
};
