#include "links/serviceipcmanager.h"

#include "base/log.h"
#include "base/text/convert.h"
#include "base/text/redact.h"
#include "companionvalues.h"
#include "links/linkreply.h"
#include "links/linkusers.h"
#include "servicechannel.h"

template class Singleton<CServiceIpcManager>;

using companionvalues::orderedObject;

namespace {
// Whether a command's failures are logged. With Usual they aren't: most such commands are sent again and again, even if
// there is no system service, and would fill the log.
enum class Failures { Told, Usual };

LinkReply ask(CServiceIpcManager& service, const char* word, const QByteArray& body, Failures failures) {
    LinkReply reply;
    std::wstring answer;
    reply.sent = !service.RequestAndReply(Utf2U(word + ("\r\n" + body.toStdString())), answer);
    if (!reply.sent) reply.read(QByteArray::fromStdString(U2Utf(answer)));
    if (failures == Failures::Usual || reply.isSuccess()) return reply;
    const char* const what = reply.sent ? " sendRequire return failure" : " response return failure,response = ";
    CLOUD_LOG_PLAIN(level::warning) << "CServiceIpcManager " << word << what
                                    << bodyForLog(QString::fromStdWString(answer));
    return reply;
}

int zeroOr(int failure, const LinkReply& reply) { return reply.isSuccess() ? 0 : failure; }

// Members that are missing in the answer keep their old value in `result`.
void readGuide(const QJsonObject& var, H5OpenGuidNSDVar& result) {
    result.account = var["account"].toString(result.account);
    result.syncDir = var["syncDir"].toString(result.syncDir);
    result.status = var["status"].toInt(result.status);
}
}  // namespace

CServiceIpcManager::CServiceIpcManager() : m_ipcChannel(ServiceChannel::instance().channel()) {}
CServiceIpcManager::~CServiceIpcManager() { LinkUsers::await(this); }

void CServiceIpcManager::start(const std::string& first, const std::string& second) {
    if (m_ipcChannel) m_ipcChannel->start(first, second);
}
bool CServiceIpcManager::isRuning() { return m_ipcChannel && m_ipcChannel->isRunning(); }
bool CServiceIpcManager::RequestAndReply(const std::wstring& request, std::wstring& reply) {
    return m_ipcChannel && m_ipcChannel->RequestAndReply(request, reply);
}
bool CServiceIpcManager::Response(const std::string& requestId, const std::wstring& message) {
    return m_ipcChannel && m_ipcChannel->Response(requestId, message);
}

int CServiceIpcManager::logoutAccount(const QString& account) {
    return zeroOr(-1, ask(*this, "logoutAccount", orderedObject({{"UserName", account}}), Failures::Usual));
}

int CServiceIpcManager::sendAccountData(const QString& account, const char* word) {
    return sendLatestLogin(account, word, [&](const AccountLogin::AccountData& login) {
        return zeroOr(-1, ask(*this, word, orderedObject(accountBlock(login, AccountKeys::Service)), Failures::Usual));
    });
}

int CServiceIpcManager::setSyncConfig(SyncDiskConfig& config) {
    return zeroOr(-1, ask(*this, "setSyncConfig",
                          orderedObject({{"UserName", config.account},
                                         {"status", config.status},
                                         {"reason", config.reason},
                                         {"SyncDiskPath", config.SyncDiskPath},
                                         {"noticeEvent", config.noticeEvent},
                                         {"virtualDisk", config.virtualDisk},
                                         {"quickEntry", config.quickEntry},
                                         {"interval", config.interval}}),
                          Failures::Usual));
}

int CServiceIpcManager::pushTransferCount(const QString& account, int transCount, int waitCount) {
    return zeroOr(-1, ask(*this, "pushTransferCount",
                          orderedObject({{"account", account}, {"transCount", transCount}, {"waitCount", waitCount}}),
                          Failures::Usual));
}

int CServiceIpcManager::checkOnline() {
    m_online = ask(*this, "checkOnline", {}, Failures::Usual).isSuccess();
    return m_online ? 0 : -1;
}

int CServiceIpcManager::closeMountDiskExe() {
    return zeroOr(
        -1, ask(*this, "closeMirrorServerExe", orderedObject({{"mountPath", m_mountPath.get()}}), Failures::Usual));
}

int CServiceIpcManager::openGuide(const H5OpenGuideNSDReq& request, H5OpenGuidNSDVar& result) {
    const LinkReply reply = ask(*this, "openSyncGuide",
                                orderedObject({{"account", request.account},
                                               {"syncDir", request.syncDir},
                                               {"operType", request.operType},
                                               {"createMode", request.createMode}}),
                                Failures::Told);
    if (reply.isSuccess()) readGuide(reply.object(), result);
    return zeroOr(1, reply);
}

int CServiceIpcManager::getMountPath(const QString& account, QString& path) {
    const LinkReply reply =
        ask(*this, "getMountPath", orderedObject({{"account", account}, {"operType", 0}}), Failures::Told);
    if (reply.isSuccess()) path = reply.object()["syncDir"].toString(path);
    return zeroOr(1, reply);
}

int CServiceIpcManager::mountReloadProxy(int newType) {
    return zeroOr(1, ask(*this, "mountReloadProxy", orderedObject({{"newType", newType}}), Failures::Told));
}

namespace {
enum MirrorResult { Refused = 3, Busy = 4, NotSent = 5 };
}

int CServiceIpcManager::mountMirror(const H5OpenGuideNSDReq& request, H5OpenGuidNSDVar& result) {
    const LinkReply reply = ask(
        *this, "mountMirror",
        orderedObject({{"account", request.account}, {"mountPath", request.syncDir}, {"onlyMount", request.onlyMount}}),
        Failures::Told);
    if (reply.sent) return NotSent;
    if (!reply.isSuccess()) {
        result.errorText = reply.errorCode;
        return Refused;
    }
    m_mountPath.set(request.syncDir);
    readGuide(reply.object(), result);
    return 0;
}

int CServiceIpcManager::unmountMirror(QString& error, int force) {
    const LinkReply reply = ask(*this, "unmountMirror",
                                orderedObject({{"force", force}, {"mountPath", m_mountPath.get()}}), Failures::Told);
    if (reply.sent) return NotSent;
    if (reply.isSuccess()) return 0;
    if (reply.errorCode == "SyncBusyError") return Busy;
    error = reply.errorCode;
    return Refused;
}
