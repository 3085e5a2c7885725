#pragma once
// A link to the sync folder's process that uses two message queues. CCloudSyncZone is another link to the same process,
// and the one that the library itself creates. Both links publish their port in the same shared text, so a host may
// only have one of them.
//
// init() connects, and start() begins to receive messages. A request only sends its message and doesn't wait for the
// answer. Answers and other messages of the process arrive on this object's thread, which passes them to the host as
// events.
//
// closeLink() and the destructor wait until this object's thread has ended. But if the host calls closeLink() on that
// thread, while it handles an event, closeLink() doesn't wait. Then another thread has to destroy the object.
#include <QMutex>
#include <QThread>
#include <atomic>
#include <memory>
#include <string>

#include "base/ipc/messagequeue.h"
#include "base/ipc/syncsharememory.h"
#include "base/records/linkrecords.h"
#include "core/singleton.h"

class QJsonObject;

class CCloudSyncDisk : public Singleton<CCloudSyncDisk>, public IMQMessageNotify, public QThread {
    friend class Singleton<CCloudSyncDisk>;

public:
    bool init();
    void connectClient(const QString& port);  // empty: the port that the process has published
    void startServer();
    bool getFreePort(std::string& port);
    void closeLink();

    bool sendData(const QString& message);
    bool sendAccountData(const QString& account);
    qint64 sendServerPort(const QString& port);
    qint64 sendStatus(int status);
    bool checkKeepAlive();
    qint64 sendKeepAlive();
    QJsonObject QstringToJson(QString text);
    void OnMessage(const QString& message) override;

    // request.Function is the name of the message. These functions always return 0, even if the message couldn't be
    // sent.
    qint64 getTransferInfo(const H5TransferInfoNSDReq& request);
    qint64 getMacroStatus(const H5NSDBase& request);  // if not connected, the host gets EventSyncStatus at once
    qint64 switchOnOff(const H5OnOffNSDReq& request);
    qint64 openGuide(const H5OpenGuideNSDReq& request);
    qint64 OperateTranslateNSD(const H5TransferOperateNSDReq& request);

    // These return 0, or true, if the message was sent.
    qint64 setSyncConfig(SyncDiskConfig& config);
    qint64 getSyncConfig(SyncDiskConfig& config);
    qint64 clearSyncTask(const QString& json);
    bool immediatelySync();
    bool getSyncTaskStatus(const H5OnOffNSDReq& request);
    int sendMessage(const QString& message) { return sendData(message) ? 0 : 1; }
    qint64 postMessage(const QString& message) { return sendMessage(message); }

    void onTransferInfo(const QJsonObject& answer, int error);
    void HandleSyncFinishedNotice(const QString& message);
    int h5PushMessage(int userId, int messageType);
    void notifySyncTaskStatus(void* payload);

protected:
    CCloudSyncDisk();
    ~CCloudSyncDisk() override;
    void run() override;

private:
    std::shared_ptr<CClientMQ> client() const;  // null: not connected
    // If several threads connect at the same time, only the connection that was begun last can be used. The others are
    // dropped, even if they are ready earlier.
    int beginToConnect();
    bool take(const std::shared_ptr<CClientMQ>& next, int turn);
    bool sendObject(const QJsonObject& object);
    void tellHost(const QString& function, const QString& message, const QJsonObject& object);

    syncShareMemory m_selfPortMemory, m_peerPortMemory, m_transferInfoMemory;
    const std::shared_ptr<CServerMQ> m_server;
    std::atomic<bool> m_stop{false};
    int m_keepAliveCount = 0;  // used only by this object's thread

    mutable QMutex m_mutex;  // guards the members below; not held while a message is sent
    std::shared_ptr<CClientMQ> m_client;
    int m_connects = 0;
    bool m_isClosed = false;
};
