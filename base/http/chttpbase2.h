#pragma once
// Sends one HTTP request. The calling thread waits, and the whole answer is read into memory.
//
// An object serves one request at a time. Connections stay open for later requests (base/http/httpconnection.h). The
// server's certificate is always checked. Redirects aren't followed.
//
// The result 0 means that an answer arrived, with any HTTP status. Other results are a transport::Result
// (base/http/transportresult.h); the texts of the answer are then empty or cut.
#include <QByteArray>
#include <QMap>
#include <QString>
#include <functional>
#include <utility>

#include "base/api.h"

class CLOUD_API CHttpBase2 {
public:
    using Headers = QMap<QString, QString>;

    // `timeoutMs` limits the time to connect, and then each time in which nothing is sent or received. The whole request
    // may take ten times as long. clientSetting has no effect.
    CHttpBase2(int clientSetting, int timeoutMs);

    // Sets the port for the next requests, instead of the one in the address. With -1 or 0 the address decides. Other
    // negative numbers are ports above 32767 that the caller has kept in a short.
    void SetReqPort(int newPort) { m_port = newPort == -1 ? 0 : static_cast<quint16>(newPort); }

    // During the exchange, isUseless is called again and again: about once a second while nothing arrives. If it
    // returns true, the exchange ends with transport::Ended.
    void endWhen(std::function<bool()> isUseless) { m_mustEnd = std::move(isUseless); }

    // Opens a new connection for each of the next requests, and closes it afterwards. A kept connection may have died
    // unnoticed, for example while the computer slept. Then a request that mustn't be repeated would fail.
    void useNewConnections() { m_isAlwaysNew = true; }

    int post(const QString& url, const QByteArray& body, const Headers& headers, QString& responseHead,
             QString& responseBody);
    int post(const QString& url, const QByteArray& body, const Headers& headers, QString& responseHead,
             QByteArray& responseBody);
    int get(const QString& url, const Headers& headers, QString& responseHead, QByteArray& responseBody, bool = false);

    // Connects to the server `host` without sending a request. Returns 0 if that succeeds and the certificate is valid.
    // `host` may begin with a scheme; otherwise https is used.
    int checkNet(const QString& host, int port, bool = true);

    // Returns what went wrong in the last exchange; empty after a success.
    QString GetNetWorkErr() const { return m_networkError; }
    // Returns false if the service can't have the last request, because there was no connection to it. If this is true
    // but no answer came, nobody knows whether the service has carried out the request.
    bool mayHaveArrived() const { return m_hasConnected; }
    // Returns the time in the answer's "Date" header, in seconds since 1970; 0 if there is none.
    qint64 answeredAt() const { return m_answerTime; }

private:
    int exchange(const QString& url, const QByteArray* body, const Headers& headers, QString& responseHead,
                 QByteArray& responseBody);

    int m_timeoutMs;
    std::function<bool()> m_mustEnd;
    quint16 m_port = 0;
    bool m_isAlwaysNew = false;
    QString m_networkError;
    bool m_hasConnected = false;
    qint64 m_answerTime = 0;
};
