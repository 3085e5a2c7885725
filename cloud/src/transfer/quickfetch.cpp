/*
 * Downloads small files whole into memory, one at a time or several together. Both ways build the
 * same request, whose head check refuses an answer that isn't the complete file of the expected
 * size. The calls block until the last result is known.
 */
#include "transfer/quickfetch.h"

#include "quickexchange.h"
#include "transfer/socketexchange.h"
#include "transferrequest.h"

namespace {

QuickExchange requestFor(const QString& url, const QMap<QString, QString>& headers, qint64 size,
                         const std::function<bool(qint64)>& goesOn, bool* isAnswered) {
    const QUrl target = transferUrl(url);
    const auto isWholeFile = [size, isAnswered](const AnswerHead& head) {
        // Set before the check, so it also becomes true for a refused answer. Nothing here sets it
        // to false.
        if (isAnswered) *isAnswered = true;
        return head.status() == 200 && matchRange(head, {0, -1}).size == size;
    };
    const int patienceMs = SocketExchange::timing().inactivityMs;
    const auto test = [goesOn](qint64 received, bool) { return goesOn(received); };
    return {target, downloadHead(target, headers).toUtf8(), size, isWholeFile, test, patienceMs};
}

}  // namespace

std::optional<QByteArray> quickFetch(const QString& url, const QMap<QString, QString>& headers, qint64 size,
                                     const std::function<bool(qint64)>& goesOn, bool* isAnswered) {
    return requestFor(url, headers, size, goesOn, isAnswered).run();
}

void quickFetchAhead(const QVector<QuickSource>& files,
                     const std::function<void(int, const std::optional<QByteArray>&)>& tellEnd) {
    const auto make = [&](int index) -> std::optional<QuickExchange> {
        const QuickSource& file = files[index];
        if (!file.goesOn()) return {};
        return requestFor(
            file.url, {}, file.size, [test = file.goesOn](qint64) { return test(); }, nullptr);
    };
    // All files may run at once, so only a missing connection makes one wait.
    exchangeTogether(files.size(), files.size(), make, tellEnd);
}
