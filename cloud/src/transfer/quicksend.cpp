/*
 * Uploads small files by reading each one completely into memory, behind the head of its request.
 * An upload counts as done only if both the status and the body of the answer say so. A single
 * file is sent by PUT or POST and gives a bool, while a batch reports a stamp for each file, which
 * is empty after a failure.
 */
#include "transfer/quicksend.h"

#include <QElapsedTimer>
#include <algorithm>

#include "net/filetransfer.h"
#include "net/resultcodes.h"
#include "platform/filebytes.h"
#include "quickexchange.h"
#include "transfer/socketexchange.h"
#include "transferrequest.h"

namespace {

constexpr int PatienceAheadMs = 5000;  // shorter than usual, if further files wait for this thread

// Returns nothing if the file can't be read, or is shorter than file.size.
std::optional<QuickExchange> requestFor(const char* method, const QuickFile& file, QMap<QString, QString> headers,
                                        int patienceMs) {
    constexpr qint64 mostToSay = 16 * 1024;
    const QUrl target = transferUrl(file.url);
    if (!headers.isEmpty()) headers["Accept-Encoding"] = "identity";  // we can't read a compressed answer
    QByteArray request = uploadHead(method, target, quint64(file.size), headers).toUtf8();
    const int headSize = request.size();
    // Head and file share one array, so their sizes together must fit into an int.
    request.resize(headSize + int(file.size));
    if (!readFile(file.path, request.data() + headSize, file.size)) return {};
    const auto isTaken = [](const AnswerHead& head) { return head.status() == 200 || head.status() == 206; };
    const auto goesOn = [test = file.goesOn](qint64, bool) { return test(); };
    return QuickExchange{target, request, mostToSay, isTaken, goesOn, patienceMs};
}

bool saysTaken(const std::optional<QByteArray>& answer) {
    // Even if the status is good, the body may contain an error.
    return answer && net::refusalIn(QString::fromUtf8(*answer)) == net::Success;
}

}  // namespace

bool quickSend(const QString& url, const QString& path, qint64 size, const std::function<bool()>& goesOn) {
    const auto exchange = requestFor("PUT", {url, path, size, goesOn}, {}, SocketExchange::timing().inactivityMs);
    return exchange && saysTaken(exchange->run());
}
bool quickPost(const QString& url, const QString& path, qint64 size, const std::function<bool()>& goesOn,
               const QMap<QString, QString>& headers) {
    auto exchange = requestFor("POST", {url, path, size, goesOn}, headers, SocketExchange::timing().inactivityMs);
    // Reading the file may have taken a while, so ask again before anything is sent.
    if (!exchange || !goesOn()) return false;
    QElapsedTimer sinceStop;
    // After a stop, an unfinished request ends at once, so the server doesn't get the whole file.
    // If all of it has left already, the server may have accepted it, so its answer is awaited for
    // up to msForLastAnswer, counted from the first time the stop was noticed.
    exchange->goesOn = [&](qint64, bool isSent) {
        if (goesOn()) return true;
        if (!sinceStop.isValid()) sinceStop.start();
        return isSent && !sinceStop.hasExpired(msForLastAnswer);
    };
    return saysTaken(exchange->run());
}

void quickSendAhead(const QVector<QuickFile>& files, int atATime,
                    const std::function<void(int, const FileStamp&)>& tellEnd) {
    const int usualMs = SocketExchange::timing().inactivityMs;
    // With 12 files and 4 at a time, 8 have to wait, so a silent server may hold the thread only
    // for the shorter time.
    const int patienceMs = files.size() > atATime ? std::min(PatienceAheadMs, usualMs) : usualMs;
    QVector<FileStamp> stamps(files.size());
    const auto make = [&](int index) {
        const QuickFile& file = files[index];
        // Taken before the file is read. If the file changes later, the stamp in end() differs,
        // and the upload counts as failed even if the server took it.
        stamps[index] = fileStamp(file.path);
        const bool isReady = file.goesOn() && file.size <= largestQuickSend && stamps[index].size == file.size;
        return isReady ? requestFor("PUT", file, {}, patienceMs) : std::nullopt;
    };
    const auto end = [&](int index, const std::optional<QByteArray>& answer) {
        const bool isCurrent = fileStamp(files[index].path) == stamps[index];
        tellEnd(index, isCurrent && saysTaken(answer) ? stamps[index] : FileStamp());
    };
    exchangeTogether(files.size(), atATime, make, end);
}
