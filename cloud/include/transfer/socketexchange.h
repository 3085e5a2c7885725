#pragma once
// SocketExchange sends one HTTP/1.1 request to a transfer address and receives the answer, over a socket of its own. It
// is the common base of FileDownloader and FileUploader. It handles the address, the connection, TLS, the proxy, the
// heads of request and answer, time-outs, retries and stopping. After a success the connection usually stays open for
// the next exchange with the same server.
//
// An exchange may be moved to another thread, but only before its start. Its thread must run an event loop until the
// outcome. There is exactly one outcome, finished() or errorOccurred(), however many attempts it takes. The caller's
// stop test returns true when the exchange has to stop. It must be safe on any thread, because the disk writer's thread
// calls it, too.
#include <QAbstractSocket>
#include <QBasicTimer>
#include <QElapsedTimer>
#include <QMap>
#include <QObject>
#include <QString>
#include <QUrl>
#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <vector>

#include "base/api.h"
#include "transfer/transferresult.h"

class AnswerHead;
class Connection;
class Connector;
class QSocketNotifier;

class CLOUD_API SocketExchange : public QObject {
    Q_OBJECT

public:
    using Headers = QMap<QString, QString>;
    using StopTest = std::function<bool()>;

    // The time limits and pauses of exchanges. setTiming() changes them for exchanges that are created later.
    struct Timing {
        int inactivityMs = 60000;  // an attempt ends after this time without any byte sent or received
        int firstRetryMs = 2000;   // pause before the first retry; doubled for each further one
        int diskWaitMs = 180000;   // time limit for received data to reach the disk
    };
    static Timing timing();
    static void setTiming(const Timing& timing);

    ~SocketExchange() override;

    // Sets the server and the path for the next attempt. An address without a scheme means http, or https if its port
    // is 443.
    void initUrl(const QString& url, bool forceHttps);

    // The functions from here to errorHandle() are the steps of an attempt. They run on the exchange's thread. Except
    // for initSocket(), a step that is called at the wrong moment does nothing.
    //
    // initSocket() takes an open connection to the server, or prepares a new one.
    void initSocket();
    int getHeader(const QByteArray& response);  // reads the head of an answer; returns -1 if it isn't HTTP
    void closeSocket();                         // ends the attempt, and the exchange fails
    void handleDisconnectComplete();            // decides what happens after an attempt
    void errorHandle(int result);               // after a failed attempt: tries again or reports the failure
    int checkError(int result) const;           // returns the code that is reported for this failure

Q_SIGNALS:
    void finished();
    void errorOccurred(int error);  // a TransferResult::Code, an HTTP status or a socket error; never 0

public Q_SLOTS:
    void onConnected();
    void onEncrypted() { onConnected(); }
    void onReadyRead();
    void onDisconnected();
    void onErrorOccurred(QAbstractSocket::SocketError error);
    void onTimeoutTimer();

protected:
    // Why an attempt has ended:
    // - Complete: everything was transferred.
    // - Given: the code is the outcome of the exchange.
    // - Status, Socket: the code is the server's HTTP status or a socket error. Another attempt may follow.
    // - Again: another attempt follows at once.
    enum class End { Complete, Given, Status, Socket, Again };

    // How a download or an upload treats HTTP statuses and socket errors.
    struct FailureRules {
        int retries;
        std::vector<int> retryable;
        std::map<int, int> reportedAs;  // from the code of a failure to the code that is reported
    };

    SocketExchange(const QString& url, const FailureRules& rules, StopTest stopTest, QObject* parent);

    const QUrl& url() const { return m_target; }
    const Timing& pauses() const { return m_ownTiming; }

    void start();
    bool shouldStop();      // any thread may call it; once true, it stays true
    void requestStop();     // any thread may call it; the outcome follows soon
    void closeAfterStop();  // ends the attempt at once; only on the exchange's thread
    void notify();          // any thread may call it; onNews() then runs on the exchange's thread
    bool isExchanging() const { return m_stage == Stage::Exchanging; }
    void forgetRetries() {  // the attempts until now don't count as failed ones
        m_retries = 0;
        m_retryDelay = m_ownTiming.firstRetryMs;
    }

    // Ends the attempt. The event loop then calls handleDisconnectComplete(). Until then, further calls do nothing.
    void closeSocket(End end, int code = 0);
    // Ends the attempt after a failed write. Reads first, because the server may have sent the reason before it closed
    // the connection.
    void closeAfterWriting();
    // Lets the next exchange use this connection. Only for exchanges that read the whole answer.
    void keepConnection() { m_isSpent = false; }
    void finish(int result);  // reports the outcome; only the first call counts

    Connection& connection() const { return *m_link; }
    const AnswerHead& answer() const { return *m_head; }
    bool hasAnswer() const { return m_isHeadRead; }
    void notifyWhenWritable(bool wanted);
    void flush();  // sends what was written, now or when the socket has room
    void noteActivity() { m_sinceActivity.start(); }
    // Continues reading a little later, so that other exchanges on this thread get their turn.
    void continueSoon();

private:
    // Download and upload implement the following functions in their own way. All of them are called on the exchange's
    // thread.
    //
    // openLocalFile() is called before each attempt. If it doesn't return 0, the exchange ends with this code. But
    // Failed becomes NoFreeFile if this process has too many files open.
    virtual int openLocalFile() = 0;
    virtual QByteArray makeRequest() = 0;
    // Called when the connection can take more bytes.
    virtual void send() { flush(); }
    // onHeader() is called when the head of the answer has arrived, whatever its status. After that, receive() is
    // called each time when more of the body has arrived.
    virtual void onHeader() = 0;
    virtual void receive() = 0;
    // Called at the end of an attempt that had a connection. If it doesn't return 0, the exchange ends with this code.
    virtual int onAttemptEnded(End) { return TransferResult::Success; }
    virtual void complete() { finish(TransferResult::Success); }
    // Called before a retry. Returns true if it has changed to another address, which is then tried at once.
    virtual bool moveToOtherAddress() { return false; }
    // Called right before the outcome is reported.
    virtual void onOutcome() {}
    // onTick() is called several times a second until the outcome, onNews() after each notify().
    virtual void onTick() {}
    virtual void onNews() {}
    // Returns the file, the range and the counters, for log lines.
    virtual QString describe() const = 0;

    enum class Stage { Idle, Connecting, Exchanging, Closed, Pausing, Completing, Ended };

    void beginAttempt();
    bool readHead();
    bool isStale() const;
    void diagnose(int code, const QString& text);
    void checkActivity();
    void timerEvent(QTimerEvent* event) override;
    void customEvent(QEvent* event) override;

    const Timing m_ownTiming;
    const FailureRules& m_rules;
    const StopTest m_stopTest;
    std::atomic<bool> m_stopped{false};
    QUrl m_target;

    Stage m_stage = Stage::Idle;
    End m_endKind = End::Complete;
    int m_endCode = 0;
    int m_retries = 0;
    int m_retryDelay;
    QBasicTimer m_tick, m_retryTimer;
    QElapsedTimer m_sinceActivity, m_sinceRequest;
    qint64 m_unsentAtTick = 0;

    bool m_isReused = false;  // True if an earlier exchange has used this connection
    bool m_isSpent = true;    // False after keepConnection(): the next exchange may use the connection, too
    QByteArray m_headText;
    bool m_isHeadRead = false;
    std::unique_ptr<AnswerHead> m_head;

    std::unique_ptr<Connection> m_link;
    std::unique_ptr<Connector> m_connector;
    std::unique_ptr<QSocketNotifier> m_readable, m_writable;  // declared last, to be destroyed before the connection
};
