#pragma once
// One HTTP/1.1 exchange with a transfer address, over a socket of its own: what the ranged download and the
// slice upload have in common. Address, connection (kept alive for the next exchange with the same server),
// TLS, proxy, request and answer head, the inactivity time-out, retries and stopping live here.
//
// An exchange belongs to the thread it was moved to before its start; that thread runs an event loop until the
// outcome. There is exactly one outcome, finished() or errorOccurred(code), however many attempts it took and
// whatever else happens meanwhile. The stop test may be called from the disk writer's thread too, so it only
// reads what other threads publish.
#include <QMap>
#include <QObject>
#include <QString>
#include <functional>
#include <memory>

#include "transfer/transferresult.h"

class SocketExchange : public QObject {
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

signals:
    void finished();
    void errorOccurred(int error);  // TransferResult::Code, HTTP status or socket error; never 0

public slots:
    // Ends the attempt as if nothing had moved for the inactivity time.
    void onTimeoutTimer();

protected:
    SocketExchange(const QString& url, StopTest stopTest, QObject* parent);
};
