#pragma once
// One HTTP exchange of a request: blocks the caller, reads the whole answer into memory.
//
// An object serves one request at a time; connections outlive it (base/http/httpconnection.h). The server's
// certificate is always checked, redirects aren't followed. 0 means that an answer arrived, whatever its HTTP
// status; anything else is a transport::Result (base/http/transportresult.h), with the answer's texts empty
// or cut.
#include <QByteArray>
#include <QMap>
#include <QString>
#include <functional>
#include <utility>

#include "base/api.h"

class CLOUD_API CHttpBase2 {
public:
    using Headers = QMap<QString, QString>;

    // The client setting is accepted from every caller and chooses nothing.
    CHttpBase2(int clientSetting, int timeoutMs);

    // The port of the next requests, whatever the address says; -1 and 0 leave it to the address. A port
    // above 32767 may come as the negative number that a short makes of it.
    void SetReqPort(int newPort) { port = newPort == -1 ? 0 : static_cast<quint16>(newPort); }

    // Asked all the while, about once a second when nothing comes: true ends the exchange with transport::Ended.
    void endWhen(std::function<bool()> isUseless) { mustEnd = std::move(isUseless); }

    int post(const QString& url, const QByteArray& body, const Headers& headers, QString& responseHead,
             QString& responseBody);
    int post(const QString& url, const QByteArray& body, const Headers& headers, QString& responseHead,
             QByteArray& responseBody);
    int get(const QString& url, const Headers& headers, QString& responseHead, QByteArray& responseBody, bool = false);

    // Whether the host can be reached, its certificate included; 0 when it can. The host text may carry its
    // scheme, else it is https.
    int checkNet(const QString& host, int port, bool = true);

    QString GetNetWorkErr() const { return networkError; }  // empty after a success
    // What the answer's "Date" says, in seconds since 1970; 0 when it says nothing.
    qint64 answeredAt() const { return answerTime; }

private:
    int exchange(const QString& url, const QByteArray* body, const Headers& headers, QString& responseHead,
                 QByteArray& responseBody);

    int timeoutMs;
    std::function<bool()> mustEnd;
    quint16 port = 0;
    QString networkError;
    qint64 answerTime = 0;
};
