// What a companion tells and asks the library.
#include <QJsonDocument>

#include "account/accountmanager.h"
#include "accountblock.h"
#include "base/async/threadpool.h"
#include "base/host/hooks.h"
#include "base/records/notify.h"
#include "base/text/redact.h"
#include "links/companionlink.h"

constexpr int MostWaitingNews = 100;

static QByteArray compact(const QJsonObject& object) { return QJsonDocument(object).toJson(QJsonDocument::Compact); }

QByteArray CompanionLink::success(const QJsonValue& var) { return compact({{"code", "S_OK"}, {"var", var}}); }

void CompanionLink::onProcessRequire(void* socketHandle) {
    QByteArray data;
    recvRequire(socketHandle, data);
    const QString request = QString::fromUtf8(data);
    const int end = request.indexOf("\r\n");
    if (data.isEmpty()) return refuse(socketHandle, "call recvRequire() return failed.");
    if (end <= 0) return refuse(socketHandle, "unkown cmd, not process: " + request);
    const auto handler = m_rpcCommands.constFind(request.left(end));
    if (handler == m_rpcCommands.constEnd())
        return refuse(socketHandle, "unkown cmd, not found rpc_command: " + request);
    (*handler)(socketHandle, request.mid(end + 2), request);
}

void CompanionLink::refuse(void* socketHandle, const QString& summary) {
    emit sigResponse(socketHandle, compact({{"code", "S_FAIL"}, {"errorCode", "-1"}, {"summary", summary}}));
    CLOUD_LOG_PLAIN(level::critical) << bodyForLog(summary);
}

void CompanionLink::onResponse(void* socketHandle, QByteArray data) {
    // Log only answers to the sync folder that say more than the usual short confirmation.
    if (m_facts.accountKeys == AccountKeys::Sync && data != success())
        logLine(level::info, "onResponse") << " sendServerResponse:::" << bodyForLog(QString::fromUtf8(data));
    if (checkValid(socketHandle))
        sendResponse(socketHandle, data);
    else
        logLine(level::warning, "onResponse")
            << "socket is invalid, sendServerResponse:::" << bodyForLog(QString::fromUtf8(data));
}

void CompanionLink::onPush(const QString& word, Work work, Answered answered) {
    m_rpcCommands[word] = [this, word, work, answered](void* socketHandle, const QString& text, const QString&) {
        QJsonObject body;
        const bool isReadable = readObject(text, word, body);
        if (!isReadable && answered == Answered::WhenReadable) return refuseRequire(socketHandle);
        const auto answer = [this, socketHandle] { emit sigResponse(socketHandle, success()); };
        // If too many messages are waiting, the companion gets its answer only when this message is worked on. So it
        // sends the next one later.
        const bool isTooMuch = isReadable && m_news->waitingCount() >= MostWaitingNews;
        // Queue the work before answering. Otherwise the companion's next message could overtake this one.
        if (isReadable)
            m_news->enqueue([=] {
                if (isTooMuch) answer();
                work(body, text);
            });
        if (!isTooMuch) answer();
    };
}

void CompanionLink::onQuestion(const QString& word, Reply reply) {
    m_rpcCommands[word] = [this, reply](void* socketHandle, const QString& text, const QString& request) {
        const QByteArray answer = reply(text, request);
        if (answer.isNull()) return refuseRequire(socketHandle);
        emit sigResponse(socketHandle, answer);
    };
}

bool CompanionLink::readObject(const QString& text, const QString& word, QJsonObject& object) const {
    const QJsonDocument document = QJsonDocument::fromJson(text.toUtf8());
    if (!document.isObject()) {
        logLine(level::warning, "onProcessRequire") << " " << word << " without an object, body = " << bodyForLog(text);
        return false;
    }
    object = document.object();
    return true;
}

QByteArray CompanionLink::loginFor(const QString& text) {
    QJsonObject body;
    if (!readObject(text, "updateToken", body)) return {};
    AccountLogin::AccountData login;
    if (AccountManager::instance()->getAccountInfo(body["UserName"].toString(), login)) {
        QJsonObject members = toObject(loginMembers(login));
        if (m_facts.accountKeys == AccountKeys::Sync) members["CutoverStatus"] = login.cutoverStatus;
        return success(members);
    }
    logLine(level::warning, "onRpcUpdateToken") << " fail.body = " << bodyForLog(text);
    return {};
}

void CompanionLink::showBubble(const QJsonObject& body) {
    NotifyRecord record;
    record.kind = NotifyRecord::Bubble;
    record.count1 = body["finishSize"].toInt();
    record.count2 = body["failedSize"].toInt();
    record.status = body["status"].toInt();
    record.head = body["head"].toString("");
    record.body = body["body"].toString("");
    ExecNotify(NotifyGeneral, EventCompanionNotice, &record);
}
