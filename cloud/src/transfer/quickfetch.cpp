#include "transfer/quickfetch.h"

#include <QScopeGuard>

#include "quickexchange.h"
#include "transfer/socketexchange.h"
#include "transferrequest.h"

namespace {

QuickExchange requestFor(const QString& url, const QMap<QString, QString>& headers, qint64 size,
                         const std::function<bool(qint64)>& goesOn, bool* isAnswered) {
    const QUrl target = transferUrl(url);
    const auto isWholeFile = [size, isAnswered](const AnswerHead& head) {
        if (isAnswered) *isAnswered = true;
        return head.status() == 200 && matchRange(head, {0, -1}).size == size;
    };
    const int patienceMs = SocketExchange::timing().inactivityMs;
    const auto test = [goesOn](qint64 received, bool) { return goesOn(received); };
    return {target, downloadHead(target, headers).toUtf8(), size, isWholeFile, test, patienceMs};
}

// A file that quickFetchAhead() has just fetched.
struct Ahead {
    QString url;
    QByteArray content;
};
thread_local const Ahead* fetchedAhead = nullptr;

}  // namespace

std::optional<QByteArray> quickFetch(const QString& url, const QMap<QString, QString>& headers, qint64 size,
                                     const std::function<bool(qint64)>& goesOn, bool* isAnswered) {
    if (fetchedAhead && fetchedAhead->url == url && fetchedAhead->content.size() == size && headers.isEmpty()) {
        if (isAnswered) *isAnswered = true;
        return fetchedAhead->content;
    }
    return requestFor(url, headers, size, goesOn, isAnswered).run();
}

void quickFetchAhead(const QVector<QuickSource>& files, const std::function<void(int, bool)>& tellEnd) {
    const auto make = [&](int index) -> std::optional<QuickExchange> {
        const QuickSource& file = files[index];
        if (!file.goesOn()) return {};
        return requestFor(
            file.url, {}, file.size, [test = file.goesOn](qint64) { return test(); }, nullptr);
    };
    const auto end = [&](int index, const std::optional<QByteArray>& content) {
        const Ahead ahead{files[index].url, content ? *content : QByteArray()};
        if (content) fetchedAhead = &ahead;
        const auto forget = qScopeGuard([] { fetchedAhead = nullptr; });
        tellEnd(index, content.has_value());
    };
    exchangeTogether(files.size(), files.size(), make, end);
}
