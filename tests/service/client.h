#pragma once
// A plain HTTP client, so that the service is tested by something that shares no code with it.
#include <curl/curl.h>

#include <QByteArray>
#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <QList>
#include <QMap>
#include <QString>
#include <ostream>

inline void PrintTo(const QString& text, std::ostream* out) { *out << '"' << text.toStdString() << '"'; }

struct Answer {
    CURLcode result = CURLE_OK;
    int status = 0;
    QMap<QByteArray, QByteArray> headers;  // names in lower case
    QByteArray body;

    QJsonObject json() const { return QJsonDocument::fromJson(body).object(); }
    QString code() const { return json()["code"].toString(); }
    QJsonObject data() const { return json()["data"].toObject(); }
};

class Client {
public:
    Client() : m_handle(curl_easy_init()) {}
    ~Client() { curl_easy_cleanup(m_handle); }

    QList<QByteArray> headers;  // sent with every request, "Name: value"
    QString caFile;
    long timeoutMs = 20000;

    Answer send(const char* method, const QString& url, const QByteArray& body = {},
                const QList<QByteArray>& more = {}) {
        Answer answer;
        curl_slist* list = nullptr;
        for (const QByteArray& header : headers + more) list = curl_slist_append(list, header.constData());
        curl_easy_reset(m_handle);
        const QByteArray address = url.toUtf8(), trust = caFile.toUtf8();
        curl_easy_setopt(m_handle, CURLOPT_URL, address.constData());
        curl_easy_setopt(m_handle, CURLOPT_CUSTOMREQUEST, method);
        curl_easy_setopt(m_handle, CURLOPT_HTTPHEADER, list);
        curl_easy_setopt(m_handle, CURLOPT_TIMEOUT_MS, timeoutMs);
        curl_easy_setopt(m_handle, CURLOPT_NOSIGNAL, 1L);
        if (!trust.isEmpty()) curl_easy_setopt(m_handle, CURLOPT_CAINFO, trust.constData());
        if (qstrcmp(method, "GET") != 0) {
            curl_easy_setopt(m_handle, CURLOPT_POSTFIELDSIZE_LARGE, curl_off_t(body.size()));
            curl_easy_setopt(m_handle, CURLOPT_POSTFIELDS, body.constData());
        }
        curl_easy_setopt(m_handle, CURLOPT_HEADERFUNCTION, header);
        curl_easy_setopt(m_handle, CURLOPT_HEADERDATA, &answer);
        curl_easy_setopt(m_handle, CURLOPT_WRITEFUNCTION, write);
        curl_easy_setopt(m_handle, CURLOPT_WRITEDATA, &answer);
        answer.result = curl_easy_perform(m_handle);
        long status = 0;
        curl_easy_getinfo(m_handle, CURLINFO_RESPONSE_CODE, &status);
        answer.status = int(status);
        curl_slist_free_all(list);
        return answer;
    }

    Answer get(const QString& url, const QList<QByteArray>& more = {}) { return send("GET", url, {}, more); }
    Answer post(const QString& url, const QJsonObject& body) {
        return send("POST", url, QJsonDocument(body).toJson(), {"Content-Type: application/json"});
    }
    Answer postXml(const QString& url, const QByteArray& body) {
        return send("POST", url, body, {"Content-Type: text/xml;UTF-8"});
    }

private:
    static size_t header(char* data, size_t size, size_t count, void* to) {
        const QByteArray line(data, int(size * count));
        const int colon = line.indexOf(':');
        if (colon > 0) static_cast<Answer*>(to)->headers[line.left(colon).toLower()] = line.mid(colon + 1).trimmed();
        return size * count;
    }
    static size_t write(char* data, size_t size, size_t count, void* to) {
        static_cast<Answer*>(to)->body.append(data, int(size * count));
        return size * count;
    }

    CURL* m_handle;
};
