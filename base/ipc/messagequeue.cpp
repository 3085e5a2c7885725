#include "base/ipc/messagequeue.h"

#include "base/ipc/messagesockets.h"

// A short limit is enough: a server confirms a text at once, even if nobody reads it yet.
constexpr std::chrono::milliseconds SendLimit{5000};
constexpr std::chrono::seconds LongestSilence{10};

void MQEnd::Addr(const std::string& address) {
    const std::lock_guard lock(m_mutex);
    m_address = address;
}

QString MQEnd::GetErrorStr() const {
    const std::lock_guard lock(m_mutex);
    return m_error;
}

quint16 MQEnd::port() const {
    const std::lock_guard lock(m_mutex);
    const QString address = QString::fromStdString(m_address), host = "tcp://127.0.0.1:";
    return address.startsWith(host) ? address.midRef(host.size()).toUShort() : quint16(0);
}

int MQEnd::failed(int result, const QString& error) {
    const std::lock_guard lock(m_mutex);
    m_error = error;
    return result;
}

CClientMQ::CClientMQ() = default;
CClientMQ::~CClientMQ() { closeClient(); }

int CClientMQ::createClient() {
    closeClient();
    const auto caller = std::make_shared<MessageCaller>();
    const int result = send(*caller, QString(), Connected);
    const std::lock_guard lock(m_mutex);
    if (result == Connected) m_caller = caller;
    return result;
}

void CClientMQ::closeClient() {
    std::shared_ptr<MessageCaller> caller;
    {
        const std::lock_guard lock(m_mutex);
        caller.swap(m_caller);
    }
    if (caller) caller->breakOff();
}

int CClientMQ::sendMessageData(const QString& text) {
    std::shared_ptr<MessageCaller> caller;
    {
        const std::lock_guard lock(m_mutex);
        caller = m_caller;
    }
    return caller ? send(*caller, text, 0) : failed(NotSent, "not connected");
}

int CClientMQ::send(MessageCaller& caller, const QString& text, int sent) {
    QByteArray receipt;
    const auto result = caller.call(port(), text.toUtf8(), receipt, SendLimit);
    return result ? failed(NotSent, "not sent, error " + QString::number(result)) : sent;
}

CServerMQ::CServerMQ(IMQMessageNotify* receiver)
    : m_receiver(receiver), m_server(new MessageServer([this](quint64 connection) { take(connection); })) {}

CServerMQ::~CServerMQ() { closeServer(); }

int CServerMQ::createServer() {
    closeServer();
    return port() && m_server->listen(port()) ? int(Connected)
                                              : failed(0, "can't listen on port " + QString::number(port()));
}

void CServerMQ::closeServer() { m_server->close(); }

void CServerMQ::take(quint64 connection) {
    QByteArray text;
    if (!m_server->read(connection, text)) return;
    if (!text.isEmpty()) {  // createClient() sends an empty text to find out whether a server listens
        const std::lock_guard lock(m_mutex);
        m_texts.push_back(QString::fromUtf8(text));
    }
    m_changed.notify_all();
    m_server->answer(connection, QByteArray());
}

int CServerMQ::recvServerMessage() {
    std::unique_lock lock(m_mutex);
    m_changed.wait_for(lock, LongestSilence, [this] { return m_isWoken || !m_texts.empty(); });
    m_isWoken = false;
    std::deque<QString> texts;
    texts.swap(m_texts);
    lock.unlock();
    for (const QString& text : texts) m_receiver->OnMessage(text);
    return int(texts.size());
}

void CServerMQ::wake() {
    {
        const std::lock_guard lock(m_mutex);
        m_isWoken = true;
    }
    m_changed.notify_all();
}
