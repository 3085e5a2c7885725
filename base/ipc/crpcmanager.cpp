#include "base/ipc/crpcmanager.h"

#include <QHostAddress>
#include <atomic>
#include <mutex>

#include "base/ipc/messagesockets.h"

static quint64 numberOf(void* socketHandle) { return quint64(quintptr(socketHandle)); }

struct CRpcManager::Ends {
    explicit Ends(MessageServer::Receive receive) : server(std::move(receive)) {}

    quint16 target() {
        const std::lock_guard lock(mutex);
        return address == QHostAddress(QHostAddress::LocalHost).toString() ? port : quint16(0);
    }

    MessageServer server;
    MessageCaller caller;
    std::atomic<quint16> ownPort{0};

    std::mutex mutex;  // guards address and port
    QString address;
    quint16 port = 0;
};

CRpcManager::CRpcManager(QObject* parent)
    : QObject(parent), m_ends(new Ends([this](quint64 connection) {
          emit sigProcessRequire(reinterpret_cast<void*>(quintptr(connection)));
      })) {}

CRpcManager::~CRpcManager() { closeLink(); }

void CRpcManager::openListener() {
    const quint16 port = m_ends->server.listen();
    m_ends->ownPort = port;
    if (port) emit sigconnected(QHostAddress(QHostAddress::LocalHost).toString(), port);
}

void CRpcManager::closeLink() {
    m_ends->caller.breakOff();
    m_ends->server.close();
    m_ends->ownPort = 0;
}

ushort CRpcManager::listeningPort() const { return m_ends->ownPort; }

void CRpcManager::setConnectAddress(QString address) {
    const std::lock_guard lock(m_ends->mutex);
    m_ends->address = address;
}

void CRpcManager::setConnectPort(int port) {
    const std::lock_guard lock(m_ends->mutex);
    m_ends->port = port > 0 && port <= 0xFFFF ? quint16(port) : quint16(0);
}

qint64 CRpcManager::sendRequire(QByteArray request, QByteArray& response, bool toSelf,
                                std::chrono::milliseconds limit) {
    return m_ends->caller.call(toSelf ? m_ends->ownPort.load() : m_ends->target(), request, response, limit);
}

void CRpcManager::hurry(std::chrono::milliseconds limit) { m_ends->caller.shorten(UsualLimit, limit); }

bool CRpcManager::recvRequire(void* socketHandle, QByteArray& data) {
    return m_ends->server.read(numberOf(socketHandle), data);
}

bool CRpcManager::checkValid(void* socketHandle) { return m_ends->server.isOpen(numberOf(socketHandle)); }

void CRpcManager::sendResponse(void* socketHandle, const QByteArray& data) {
    m_ends->server.answer(numberOf(socketHandle), data);
}

void CRpcManager::refuseRequire(void* socketHandle) { m_ends->server.refuse(numberOf(socketHandle)); }
