#pragma once
// One end of a link to a companion process: a listener of its own for what the companion asks, and requests to
// the companion's listener. Who may be at the other end, see base/ipc/messagesockets.h.
//
// Any thread may call any member. Requests come on the thread "links", so what is connected to their signal directly
// must not block. Connections are known by their number, which travels as a pointer and is never one.
#include <QObject>
#include <chrono>
#include <memory>

#include "base/api.h"

class CLOUD_API CRpcManager : public QObject {
    Q_OBJECT
public:
    explicit CRpcManager(QObject* parent = nullptr);
    ~CRpcManager() override;

    // Where requests go. Nowhere at first; only to this machine's 127.0.0.1.
    void setConnectAddress(QString address);
    void setConnectPort(int port);

    // Blocks until the answer is there. 0, or one of the numbers of transport::Result. toSelf asks this object's own
    // listener.
    static constexpr std::chrono::milliseconds UsualLimit{30000};
    qint64 sendRequire(QByteArray request, QByteArray& response, bool toSelf,
                       std::chrono::milliseconds limit = UsualLimit);

Q_SIGNALS:
    void sigconnected(QString address, ushort port);  // the own listener is up
    void sigProcessRequire(void* socketHandle);

protected:
    // The listener. A derived class opens it when it is ready for requests, and closes the link before it destroys what
    // they need: afterwards no request is served or sent any more.
    void openListener();
    void closeLink();
    ushort listeningPort() const;                 // 0: none
    void hurry(std::chrono::milliseconds limit);  // requests that wait with the usual limit, or a lower one

    bool recvRequire(void* socketHandle, QByteArray& data);
    bool checkValid(void* socketHandle);  // somebody still waits for the answer
    void sendResponse(void* socketHandle, const QByteArray& data);
    void refuseRequire(void* socketHandle);  // no answer will come

private:
    struct Ends;
    const std::unique_ptr<Ends> m_ends;
};
