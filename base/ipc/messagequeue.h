#pragma once
// Two ends of a one-way queue of texts between processes of one user: a client sends, a server receives. Each text
// arrives whole, and in the order in which one thread sent them.
//
// Addresses are "tcp://127.0.0.1:" and a port. Any thread may call any member.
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

// What both ends have in common: their address, and what went wrong last.
class MQEnd {
public:
    enum Result { NotSent = 4, Connected = 7 };

    void Addr(const std::string& address);
    void Mode(int) {}  // the peers' numbers for the two kinds of ends
    QString GetErrorStr() const;

protected:
    MQEnd() = default;
    ~MQEnd() = default;
    quint16 port() const;  // 0: the address has none
    int failed(int result, const QString& error);

private:
    mutable std::mutex m_mutex;  // guards both
    std::string m_address;
    QString m_error;
};

class CClientMQ : public MQEnd {
public:
    CClientMQ();
    virtual ~CClientMQ();
    int createClient();  // Connected: somebody listens there
    void closeClient();
    int sendMessageData(const QString& text);  // returns when the server has it; NotSent: it hasn't

private:
    int send(MessageCaller& caller, const QString& text, int sent);

    std::mutex m_mutex;                       // guards the pointer
    std::shared_ptr<MessageCaller> m_caller;  // null: closed
};

class CServerMQ : public MQEnd {
public:
    explicit CServerMQ(IMQMessageNotify* receiver);
    virtual ~CServerMQ();
    int createServer();  // Connected: it listens
    void closeServer();
    // Waits for texts and hands each to the receiver, on this thread, before it returns their number. 0: none came for
    // some seconds, and the caller can do what else is due.
    int recvServerMessage();
    void wake();  // the call that waits returns, or else the next one, though nothing came

private:
    void take(quint64 connection);

    IMQMessageNotify* const m_receiver;
    std::mutex m_mutex;  // guards both
    std::condition_variable m_changed;
    std::deque<QString> m_texts;
    bool m_isWoken = false;
    const std::unique_ptr<MessageServer> m_server;
};
