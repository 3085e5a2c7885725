#include "links/cloudsyncdisk.h"

#include <QDateTime>
#include <QElapsedTimer>
#include <QHostAddress>
#include <QJsonDocument>
#include <QJsonObject>
#include <QTcpServer>

#include "account/accountmanager.h"
#include "accountblock.h"
#include "base/async/processend.h"
#include "base/log.h"
#include "base/text/redact.h"

constexpr int ServerMode = 7, ClientMode = 8;  // for Mode(), which has no effect
constexpr int LinkEnds = 1;                    // for sendStatus()

static std::string addressOf(const std::string& port) { return "tcp://127.0.0.1:" + port; }

CCloudSyncDisk::CCloudSyncDisk()
    : m_selfPortMemory("CLOUD_SHAER_MEMORY"),
      m_peerPortMemory("SYNC_SHAER_MEMORY"),
      m_transferInfoMemory("SYNC_CLOUD_TRANSFERINFO_SHARE_MEMORY"),
      m_server(std::make_shared<CServerMQ>(this)) {
    for (syncShareMemory* const memory : {&m_selfPortMemory, &m_peerPortMemory, &m_transferInfoMemory})
        memory->initSharedMemory();
    ProcessEnd::atEnd(ProcessEnd::StopWork, [weak = std::weak_ptr<CServerMQ>(m_server)] {
        if (const auto server = weak.lock()) server->wake();
    });
}

CCloudSyncDisk::~CCloudSyncDisk() { closeLink(); }

void CCloudSyncDisk::closeLink() {
    const bool isReceiving = QThread::currentThread() == this;
    m_stop = true;
    m_server->wake();
    if (!isReceiving) wait();
    sendStatus(LinkEnds);
    std::shared_ptr<CClientMQ> last;
    {
        const QMutexLocker lock(&m_mutex);
        m_isClosed = true;
        m_client.swap(last);
    }
    if (!isReceiving) m_server->closeServer();
}

// ---- Connecting

bool CCloudSyncDisk::init() {
    connectClient({});
    startServer();
    return true;
}

std::shared_ptr<CClientMQ> CCloudSyncDisk::client() const {
    const QMutexLocker lock(&m_mutex);
    return m_client;
}

int CCloudSyncDisk::beginToConnect() {
    std::shared_ptr<CClientMQ> last;  // the old connection, which is closed after the lock is released
    const QMutexLocker lock(&m_mutex);
    m_client.swap(last);
    return ++m_connects;
}

bool CCloudSyncDisk::take(const std::shared_ptr<CClientMQ>& next, int turn) {
    const QMutexLocker lock(&m_mutex);
    if (m_isClosed || turn != m_connects) return false;
    m_client = next;
    return true;
}

void CCloudSyncDisk::connectClient(const QString& announced) {
    QString port = announced;
    if (port.isEmpty()) {
        m_peerPortMemory.readMemory(port);
        CLOUD_LOG_PLAIN(level::info) << " read syncShareMemory " << port;
    }
    if (port.isEmpty()) return;
    const int turn = beginToConnect();
    const auto next = std::make_shared<CClientMQ>();
    next->Addr(addressOf(port.toStdString()));
    next->Mode(ClientMode);
    if (next->createClient() != MQEnd::Connected) {
        CLOUD_LOG_PLAIN(level::info) << next->GetErrorStr();
        return;
    }
    if (!take(next, turn)) return;
    CLOUD_LOG_PLAIN(level::info) << " cloud client connected to sync server, port = " << port;
    const bool isSent = sendAccountData(AccountManager::instance()->getCurrentAccount());
    CLOUD_LOG_PLAIN(level::info) << " sendAccountData " << isSent;
}

void CCloudSyncDisk::startServer() {
    m_server->closeServer();
    std::string port;
    getFreePort(port);
    m_server->Addr(addressOf(port));
    m_server->Mode(ServerMode);
    if (m_server->createServer() != MQEnd::Connected) {
        CLOUD_LOG_PLAIN(level::info) << m_server->GetErrorStr();
        return;
    }
    const QString published = QString::fromStdString(port);
    m_selfPortMemory.writeMemory(published);
    CLOUD_LOG_PLAIN(level::info) << " cloud create server success, port = " << published;
    // If the sync folder's process has started meanwhile, it may have read the old port: connect, and send the new one.
    if (!client()) connectClient({});
    if (client()) sendServerPort(published);
}

bool CCloudSyncDisk::getFreePort(std::string& port) {
    QTcpServer probe;
    if (!probe.listen(QHostAddress::LocalHost)) return false;
    port = std::to_string(probe.serverPort());
    return true;
}

// ---- Sending

bool CCloudSyncDisk::sendData(const QString& message) {
    std::shared_ptr<CClientMQ> connected;
    {
        const QMutexLocker lock(&m_mutex);
        if (m_isClosed) return false;
        connected = m_client;
    }
    if (!connected) {
        CLOUD_LOG(level::warning) << " ipc disconnected!"
                                  << " send msg = " << bodyForLog(message);
        return false;
    }
    if (connected->sendMessageData(message) != MQEnd::NotSent) return true;
    CLOUD_LOG(level::warning) << " ipc send data error:" << connected->GetErrorStr()
                              << " strMsg = " << bodyForLog(message);
    return false;
}

bool CCloudSyncDisk::sendObject(const QJsonObject& object) {
    return sendData(QString::fromUtf8(QJsonDocument(object).toJson()));
}

bool CCloudSyncDisk::sendAccountData(const QString& account) {
    if (account.isEmpty()) return false;
    return sendLatestLogin(account, "AccountData", [this](const AccountLogin::AccountData& login) {
               QJsonObject message = toObject(loginMembers(login));
               message["Function"] = "AccountData";
               const bool isSent = sendObject(message);
               CLOUD_LOG_PLAIN(level::info) << " send token result:" << isSent;
               return isSent ? 0 : -1;
           }) == 0;
}

qint64 CCloudSyncDisk::sendServerPort(const QString& port) {
    const QJsonObject message{{"Function", "sendServerPort"}, {"ServerPort", port}};
    sendObject(message);
    CLOUD_LOG_PLAIN(level::info) << QJsonDocument(message).toJson();
    return 0;
}

qint64 CCloudSyncDisk::sendStatus(int status) {
    sendObject({{"Function", "ForkInfo"}, {"ForkOpenAndClose", status}});
    return 0;
}

bool CCloudSyncDisk::checkKeepAlive() {
    if (client()) sendKeepAlive();
    return true;
}

qint64 CCloudSyncDisk::sendKeepAlive() {
    sendObject({{"Function", "KeepAlive_CXMQ_KeepAlive"}});
    return 0;
}

// ---- Receiving

void CCloudSyncDisk::run() {
    constexpr qint64 KeepAliveMs = 100'000;
    QElapsedTimer sinceKeepAlive;
    sinceKeepAlive.start();
    while (!m_stop && !ProcessEnd::hasBegun()) {
        m_server->recvServerMessage();
        if (!sinceKeepAlive.hasExpired(KeepAliveMs)) continue;
        sinceKeepAlive.start();
        checkKeepAlive();
    }
}

QJsonObject CCloudSyncDisk::QstringToJson(QString text) {
    const QJsonDocument document = QJsonDocument::fromJson(text.toUtf8());
    if (document.isNull()) CLOUD_LOG(level::debug) << "String NULL" << bodyForLog(text);
    return document.object();
}

void CCloudSyncDisk::OnMessage(const QString& message) {
    constexpr int KeepAlivesPerLine = 51;
    if (message.isEmpty()) return;
    const QJsonObject object = QstringToJson(message);
    const QString function = object["Function"].toString();
    if (function == "sendServerPort") {
        const QString port = object["ServerPort"].toString();
        if (!port.isEmpty()) connectClient(port);
        CLOUD_LOG(port.isEmpty() ? level::warning : level::info) << "sendServerPort"
                                                                 << " receive sync port = " << port;
    } else if (function == "tokenInvalidNSD") {
        sendAccountData(object["account"].toString());
    } else if (function == "KeepAlive_CXMQ_KeepAlive") {
        if (++m_keepAliveCount < KeepAlivesPerLine) return;
        CLOUD_LOG_PLAIN(level::info) << "KeepAliveMsg" << QDateTime::currentDateTime().toString(Qt::TextDate);
        m_keepAliveCount = 0;
    } else {
        tellHost(function, message, object);
    }
}
