#pragma once
// One HTTP/1.1 exchange with a transfer address, over a socket of its own: what the ranged download and the
// slice upload have in common. Address, connection (kept alive for the next exchange with the same server),
// TLS, proxy, request and answer head, the inactivity time-out, retries and stopping live here.
//
// An exchange belongs to the thread it was moved to before its start; that thread runs an event loop until
// the outcome. There is exactly one outcome, finished() or errorOccurred(code), however many attempts it took
// and whatever else happens meanwhile. The stop test may be called from the disk writer's thread too, so it
// only reads what other threads publish.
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

    // The pauses of every exchange that is made from now on.
    struct Timing {
        int inactivityMs = 60000;  // without a byte in either direction
        int firstRetryMs = 2000;   // doubled for each further one
        int diskWaitMs = 180000;   // for received data to reach the disk
    };
    static Timing timing();
    static void setTiming(const Timing& timing);

    ~SocketExchange() override;

    // The server and path of the next attempt. An address without a scheme is http, or https at port 443.
    void initUrl(const QString& url, bool forceHttps);

    // The steps of an attempt, on the exchange's thread. One that doesn't belong to the present moment does nothing.
    //
    // A connection to the server: one that is kept from before, or one that is still to be made.
    void initSocket();
    int getHeader(const QByteArray& response);  // reads the head of an answer; -1: it isn't one of HTTP
    void closeSocket();                         // ends the attempt, whatever it still lacks
    void handleDisconnectComplete();            // what an ended attempt leads to
    void errorHandle(int result);               // the same for a failed one: another try, or the outcome
    int checkError(int result) const;           // the code that a failure is reported with

Q_SIGNALS:
    void finished();
    void errorOccurred(int error);  // TransferResult::Code, HTTP status or socket error; never 0

public Q_SLOTS:
    void onConnected();
    void onEncrypted() { onConnected(); }
    void onReadyRead();
    void onDisconnected();
    void onErrorOccurred(QAbstractSocket::SocketError error);
    // Ends the attempt as if nothing had moved for the inactivity time.
    void onTimeoutTimer();

protected:
    // What made an attempt end: everything has been moved; a result that is the outcome; the server's status
    // or a socket's error, after which another attempt may follow.
    enum class End { Complete, Given, Status, Socket };

    // What a direction makes of HTTP statuses and socket errors.
    struct FailureRules {
        int retries;
        std::vector<int> retryable;
        std::map<int, int> reportedAs;  // those that aren't reported as they are
    };

    SocketExchange(const QString& url, const FailureRules& rules, StopTest stopTest, QObject* parent);

    const QUrl& url() const { return target; }
    const Timing& pauses() const { return ownTiming; }

    void start();
    bool shouldStop();      // any thread; once true, always true
    void requestStop();     // any thread; the outcome follows soon
    void closeAfterStop();  // on the exchange's thread, at once
    void notify();          // any thread: onNews() will be called
    bool isExchanging() const { return stage == Stage::Exchanging; }

    // Ends the attempt, once: the first reason counts. What follows from it comes through the event loop.
    void closeSocket(End end, int code = 0);
    void closeAfterWriting();                   // the connection failed; the server may have said why before
    void keepConnection() { isSpent = false; }  // every byte of the answer has been read
    void finish(int result);                    // the outcome, once

    Connection& connection() { return *link; }
    const AnswerHead& answer() const { return *head; }
    bool hasAnswer() const { return isHeadRead; }
    void notifyWhenWritable(bool wanted);
    void flush();  // hands over what was written, now or when the socket takes it
    void noteActivity() { sinceActivity.start(); }
    void continueSoon();  // more is waiting, but others on this thread come first

private:
    // What the directions do each in their own way. All are called on the exchange's thread.
    //
    // Before each attempt; a result other than 0 is the outcome.
    virtual int openLocalFile() = 0;
    virtual QByteArray makeRequest() = 0;
    // The connection takes more.
    virtual void send() { flush(); }
    // The head of the answer has come, with whatever status; then, again and again, more of its body.
    virtual void onHeader() = 0;
    virtual void receive() = 0;
    // A result other than 0 is the outcome, whatever the end was.
    virtual int onAttemptEnded(End) { return TransferResult::Success; }
    virtual void complete() { finish(TransferResult::Success); }
    // In place of a retry.
    virtual bool moveToOtherAddress() { return false; }
    // Right before the outcome is told.
    virtual void onOutcome() {}
    // A few times a second until then; and after notify().
    virtual void onTick() {}
    virtual void onNews() {}
    // File, range and counters, for log lines.
    virtual QString describe() const = 0;

    enum class Stage { Idle, Connecting, Exchanging, Closed, Pausing, Completing, Ended };

    void beginAttempt();
    bool readHead();
    bool isStale() const;
    void diagnose(int code, const QString& text);
    void checkActivity();
    void timerEvent(QTimerEvent* event) override;
    void customEvent(QEvent* event) override;

    const Timing ownTiming;
    const FailureRules& rules;
    const StopTest stopTest;
    std::atomic<bool> stopped{false};
    QUrl target;

    Stage stage = Stage::Idle;
    End endKind = End::Complete;
    int endCode = 0;
    int retries = 0;
    int retryDelay;
    QBasicTimer tick, retryTimer;
    QElapsedTimer sinceActivity, sinceRequest;
    qint64 unsentAtTick = 0;

    bool isReused = false;  // the connection has served another exchange before
    bool isSpent = true;    // and can't serve a further one
    QByteArray headText;
    bool isHeadRead = false;
    std::unique_ptr<AnswerHead> head;

    std::unique_ptr<Connection> link;
    std::unique_ptr<Connector> connector;
    std::unique_ptr<QSocketNotifier> readable, writable;  // go before the connection
};
