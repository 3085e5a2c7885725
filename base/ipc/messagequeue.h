#pragma once
// A one-way queue of texts between processes of one user: a client sends, a server receives. Each text arrives whole.
// Texts that one thread sends stay in order.
//
// An address is "tcp://127.0.0.1:" and a port. Any thread may call any member.
#include <QString>
#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <string>

class MessageCaller;
class MessageServer;

class IMQMessageNotify {
public:
    virtual void OnMessage(const QString& message) = 0;

protected:
    ~IMQMessageNotify() = default;
};

// What client and server have in common: their address and their last error.
class MQEnd {
public:
    enum Result { NotSent = 4, Connected = 7 };

    void Addr(const std::string& address);
    void Mode(int) {}  // has no effect
    QString GetErrorStr() const;

protected:
    MQEnd() = default;
    ~MQEnd() = default;
    quint16 port() const;  // 0: the address has none
    int failed(int result, const QString& error);

private:
    mutable std::mutex m_mutex;  // guards the members below
    std::string m_address;
    QString m_error;
};

class CClientMQ : public MQEnd {
public:
    CClientMQ();
    virtual ~CClientMQ();
    int createClient();  // returns Connected if a server listens at the address
    void closeClient();
    int sendMessageData(const QString& text);  // returns 0 when the server has the text, or NotSent

private:
    int send(MessageCaller& caller, const QString& text, int sent);

    std::mutex m_mutex;                       // guards m_caller
    std::shared_ptr<MessageCaller> m_caller;  // null: not connected
};

class CServerMQ : public MQEnd {
public:
    explicit CServerMQ(IMQMessageNotify* receiver);
    virtual ~CServerMQ();
    int createServer();  // returns Connected if it can listen, else 0
    void closeServer();
    // Waits for texts, passes each to the receiver on the calling thread, and returns how many there were. Returns 0 if
    // none came for ten seconds, so that the caller can do other work.
    int recvServerMessage();
    // Makes recvServerMessage() return at once: the call that is waiting now, or else the next one.
    void wake();

private:
    void take(quint64 connection);

    IMQMessageNotify* const m_receiver;
    std::mutex m_mutex;  // guards m_texts and m_isWoken
    std::condition_variable m_changed;
    std::deque<QString> m_texts;
    bool m_isWoken = false;
    const std::unique_ptr<MessageServer> m_server;
};
