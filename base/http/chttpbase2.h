#pragma once
// One HTTP exchange of a request: blocks the caller, reads the whole answer into memory.
//
// An object serves one request at a time; connections outlive it, one kept pool a thread. The server's
// certificate is always checked. 0 means that an answer arrived, whatever its HTTP status; anything else is
// libcurl's result number offset so that it can't be taken for a code of the service.
#include <QByteArray>
#include <QMap>
#include <QString>

class CHttpBase2 {
public:
    using Headers = QMap<QString, QString>;

    CHttpBase2(int clientSetting, int timeoutMs);

    // The port of the next requests, whatever the address says; -1 and 0 leave it to the address.
    void SetReqPort(short port);

    int post(const QString& url, const QByteArray& body, const Headers& headers, QString& responseHead,
             QString& responseBody);
    int post(const QString& url, const QByteArray& body, const Headers& headers, QString& responseHead,
             QByteArray& responseBody);
    int get(const QString& url, const Headers& headers, QString& responseHead, QByteArray& responseBody,
            bool = false);

    // Whether a connection to the host can be made; 0 when it can. The host text may carry its scheme.
    int checkNet(const QString& host, int port, bool flag);

    QString GetNetWorkErr() const { return networkError; }

private:
    int exchange(const QString& url, const QByteArray* body, const Headers& headers, QString& responseHead,
                 QByteArray& responseBody);

    int timeoutMs;
    quint16 port = 0;
    QString networkError;
};
