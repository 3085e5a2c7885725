#include "transfer/quicksend.h"

#include "net/filetransfer.h"
#include "net/resultcodes.h"
#include "platform/filebytes.h"
#include "quickexchange.h"
#include "transferrequest.h"

static bool sendWhole(const char* method, const QString& url, const QString& path, qint64 size,
                      const std::function<bool()>& goesOn, QMap<QString, QString> headers) {
    constexpr qint64 mostToSay = 16 * 1024;
    const QUrl target = transferUrl(url);
    if (!headers.isEmpty()) headers["Accept-Encoding"] = "identity";  // what the answer says is read
    QByteArray request = uploadHead(method, target, size, headers).toUtf8();
    const int headSize = request.size();
    request.resize(headSize + int(size));
    if (!readFile(path, request.data() + headSize, size)) return false;

    const auto isTaken = [](const AnswerHead& head) { return head.status() == 200 || head.status() == 206; };
    const std::optional<QByteArray> answer =
        QuickExchange{request, mostToSay, isTaken, [&goesOn](qint64) { return goesOn(); }}.run(target);
    return answer &&
           net::refusalIn(QString::fromUtf8(*answer)) == net::Success;  // the body may take back what the status says
}

bool quickSend(const QString& url, const QString& path, qint64 size, const std::function<bool()>& goesOn) {
    return sendWhole("PUT", url, path, size, goesOn, {});
}
bool quickPost(const QString& url, const QString& path, qint64 size, const std::function<bool()>& goesOn,
               const QMap<QString, QString>& headers) {
    return sendWhole("POST", url, path, size, goesOn, headers);
}
