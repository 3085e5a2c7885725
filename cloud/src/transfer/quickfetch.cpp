#include "transfer/quickfetch.h"

#include "quickexchange.h"
#include "transfer/socketexchange.h"
#include "transferrequest.h"

std::optional<QByteArray> quickFetch(const QString& url, const QMap<QString, QString>& headers, qint64 size,
                                     const std::function<bool(qint64)>& goesOn, bool* isAnswered) {
    const QUrl target = transferUrl(url);
    const auto isWholeFile = [size, isAnswered](const AnswerHead& head) {
        if (isAnswered) *isAnswered = true;
        return head.status() == 200 && matchRange(head, {0, -1}).size == size;
    };
    const int patienceMs = SocketExchange::timing().inactivityMs;
    return QuickExchange{target, downloadHead(target, headers).toUtf8(), size, isWholeFile, goesOn, patienceMs}.run();
}
