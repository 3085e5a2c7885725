#pragma once
// One end of the link to a companion process: it listens for the companion's requests, and sends requests to the
// companion's listener. base/ipc/messagesockets.h tells which processes may connect.
//
// Any thread may call any member. sigProcessRequire is emitted on the thread "links", so a slot that is connected
// directly must not block. The `void*` of a connection is only its number: never use it as a pointer.
#include <QObject>
#include <chrono>
#include <memory>

#include "base/api.h"

class CLOUD_API CRpcManager : public QObject {
    Q_OBJECT
public:
    explicit CRpcManager(QObject* parent = nullptr);
    ~CRpcManager() override;

    // Address and port of the companion's listener. Until both are set, requests to it fail. Only the address 127.0.0.1
    // is allowed.
    void setConnectAddress(QString address);
    void setConnectPort(int port);

    static constexpr std::chrono::milliseconds UsualLimit{30000};
    // Sends a request and waits for the answer. Returns 0 or another number of transport::Result. With toSelf, the
    // request goes to this object's own listener.
    qint64 sendRequire(QByteArray request, QByteArray& response, bool toSelf,
                       std::chrono::milliseconds limit = UsualLimit);

Q_SIGNALS:
    void sigconnected(QString address, ushort port);  // this object's listener is ready
    void sigProcessRequire(void* socketHandle);

protected:
    // The listener of this object. A derived class calls openListener() when it is ready for requests. It calls
    // closeLink() before it destroys what requests need: afterwards no request is received or sent.
    void openListener();
    void closeLink();
    // Returns 0 if the listener isn't open.
    ushort listeningPort() const;
    // Lowers the time limit of the requests that wait for an answer now. Requests that were given more time than
    // UsualLimit keep it.
    void hurry(std::chrono::milliseconds limit);

    bool recvRequire(void* socketHandle, QByteArray& data);
    bool checkValid(void* socketHandle);  // true while the companion waits for the answer
    void sendResponse(void* socketHandle, const QByteArray& data);
    void refuseRequire(void* socketHandle);  // closes the connection without an answer

private:
    struct Ends;
    const std::unique_ptr<Ends> m_ends;
};
