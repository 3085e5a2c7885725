#include "servicechannel.h"

#include <QCoreApplication>
#include <QJsonDocument>
#include <QLibrary>
#include <QUuid>
#include <map>

#include "account/accountmanager.h"
#include "base/async/processend.h"
#include "base/host/hooks.h"
#include "base/log.h"
#include "base/records/notify.h"
#include "base/text/convert.h"
#include "base/text/redact.h"
#include "companionvalues.h"

using companionvalues::orderedObject;

struct ServiceChannel::Request {
    std::string id;
    QString word;
    QJsonObject body;  // also empty if the text is no JSON object
};

ServiceChannel& ServiceChannel::instance() {
    static auto& only = *[] {
        auto* const made = new ServiceChannel;
        ProcessEnd::atEnd(ProcessEnd::AwaitWork, [made] { made->awaitAnswers(); });
        return made;
    }();
    return only;
}

IpcChannel* ServiceChannel::channel() {
    const std::lock_guard lock(m_mutex);
    if (m_channel) return m_channel;
    QLibrary library(QCoreApplication::applicationDirPath() + "/ipcmodule.dll");
    const auto create = reinterpret_cast<CreateIpcInterface>(library.resolve("CreateIpcInterface"));
    return create ? make(create) : nullptr;
}

IpcChannel* ServiceChannel::make(CreateIpcInterface create) {
    create(&m_channel, this);
    return m_channel;
}

void ServiceChannel::OnRequest(const std::string& requestId, const std::wstring& message) {
    {
        const std::lock_guard lock(m_answeringMutex);
        if (ProcessEnd::hasBegun()) return;
        ++m_answering;
    }
    answer(requestId, message);
    const std::lock_guard lock(m_answeringMutex);
    --m_answering;
    m_hasAnswered.notify_all();
}

void ServiceChannel::awaitAnswers() {
    std::unique_lock lock(m_answeringMutex);
    const auto isDone = [this] { return m_answering == 0; };
    if (m_hasAnswered.wait_for(lock, ProcessEnd::timeLeft(), isDone)) return;
    lock.unlock();
    ProcessEnd::leaveRunning([this, isDone] {
        const std::lock_guard looking(m_answeringMutex);
        return isDone();
    });
}

void ServiceChannel::answer(const std::string& requestId, const std::wstring& message) {
    struct Word {
        Handler handler;
        // Name of the handler, for error messages about the request's body. Null: the handler doesn't need a body.
        const char* readsBody;
    };
    static const std::map<QString, Word> words{
        {"newChannel", {&ServiceChannel::onIpcNewChannel, "onIpcNewChannel"}},
        {"getMessage", {&ServiceChannel::onIpcGetMessage, "onIpcGetMessage"}},
        {"getDiskinfo", {&ServiceChannel::onIpcGetDiskinfo, "onIpcGetDiskinfo"}},
        {"checkOnline", {&ServiceChannel::onIpcCheckOnline, nullptr}},
        {"updateToken", {&ServiceChannel::onIpcUpdateToken, "onIpcUpdateToken"}},
        {"pushStatus", {&ServiceChannel::onIpcNotifyH5Refresh, "onIpcNotifyH5Refresh"}}};
    const QString text = QString::fromStdWString(message);
    const int end = text.indexOf("\r\n");
    Request request{requestId, text.left(end), {}};
    if (end < 0) return fail(request, "-1", "unkown cmd, not process: " + text);
    if (end == 0) return fail(request, "-1", "unkown cmd, cmd isEmpty: " + text);
    const auto word = words.find(request.word);
    if (word == words.end()) return fail(request, "-1", "unkown cmd, not found ipc_command: " + text);
    if (const char* const reader = word->second.readsBody) {
        const QJsonDocument body = QJsonDocument::fromJson(text.mid(end + 2).toUtf8());
        if (body.isNull()) return fail(request, "301", QString("CClientIpcManager::%1 return failed").arg(reader));
        request.body = body.object();
    }
    (this->*word->second.handler)(request);
}

void ServiceChannel::onIpcNewChannel(const Request& request) {
    const QString name = QUuid::createUuid().toString(QUuid::WithoutBraces).toUpper();
    succeed(request, {{"channelName", name}, {"bufferSize", 4096}});
}

void ServiceChannel::onIpcGetMessage(const Request& request) {
    respond(request.id, orderedObject({{"content", request.body["content"].toString()},
                                       {"ipcName", QString::fromStdString(request.id)},
                                       {"code", "S_OK"}}));
}

void ServiceChannel::onIpcGetDiskinfo(const Request& request) {
    const auto* const accounts = AccountManager::instance();
    const AccountManager::DiskSizes disk = accounts->mountDisk();
    const QString account = request.body["account"].toString();
    if (account.isEmpty() || !accounts->checkAccountNotChanged(account) || disk.total < 0 || disk.free < 0)
        return fail(request, "-1", "syncCloudDiskManager::getDiskinfo return failed");
    succeed(request, {{"disksize", disk.total}, {"freedisksize", disk.free}});
}

void ServiceChannel::onIpcUpdateToken(const Request& request) {
    AccountLogin::AccountData login;
    if (!AccountManager::instance()->getAccountInfo(request.body["UserName"].toString(), login))
        return fail(request, "301", "AccountManager::instance()->getAccountInfo return failed");
    succeed(request, loginMembers(login));
}

void ServiceChannel::onIpcNotifyH5Refresh(const Request& request) {
    // Answer before the host gets the event. In its hook, the host may send a command to the system service. The
    // command might not be answered while the system service still waits for this answer.
    succeed(request);
    H5PushUpdataList changed;
    changed.userId = AccountManager::instance()->getCurrentUserID();
    changed.items = request.body["parentSid"].toString("").split(',');
    ExecNotify(NotifyGeneral, EventListingsChanged, &changed);
}

void ServiceChannel::succeed(const Request& request, const JsonMembers& var) {
    const QByteArray code = orderedObject({{"code", "S_OK"}});
    respond(request.id, var.isEmpty() ? code : "{\"var\":" + orderedObject(var) + ',' + code.mid(1));
}

void ServiceChannel::fail(const Request& request, const QString& errorCode, const QString& summary) {
    CLOUD_LOG(level::warning) << " " << bodyForLog(summary);
    respond(request.id, orderedObject({{"code", "S_FAIL"}, {"errorCode", errorCode}, {"summary", summary}}));
}

void ServiceChannel::respond(const std::string& requestId, const QByteArray& reply) {
    if (m_channel) m_channel->Response(requestId, Utf2U(reply.toStdString()));
}
