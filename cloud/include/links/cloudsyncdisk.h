#pragma once
// Another link to the sync folder's process than CCloudSyncZone, over two queues of messages. That process
// looks for either in the same place, so only one of the two may run: the library itself creates the zone,
// never this.
//
// init() connects, start() begins to receive. A request only sends its message; what the process answers and
// pushes comes as messages of its own, on this object's thread, and goes on to the host as events.
// closeLink() and the destructor wait for that thread. Called by it, out of an event, closeLink() only ends
// the link, and the rest follows with the destructor, for which another thread is needed.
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
    void connectClient(const QString& port);  // empty: the one that the process has published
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

    // Their messages have the name that stands in the record. 0 says only that the message was made.
    qint64 getTransferInfo(const H5TransferInfoNSDReq& request);
    qint64 getMacroStatus(const H5NSDBase& request);  // without a link the host hears at once that there is none
    qint64 switchOnOff(const H5OnOffNSDReq& request);
    qint64 openGuide(const H5OpenGuideNSDReq& request);
    qint64 OperateTranslateNSD(const H5TransferOperateNSDReq& request);

    // 0, or true: sent.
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
    // The latest one who connects wins, whoever is the first to succeed.
    int beginToConnect();
    bool take(const std::shared_ptr<CClientMQ>& next, int turn);
    bool sendObject(const QJsonObject& object);
    void tellHost(const QString& function, const QString& message, const QJsonObject& object);

    syncShareMemory m_selfPortMemory, m_peerPortMemory, m_transferInfoMemory;
    const std::shared_ptr<CServerMQ> m_server;
    std::atomic<bool> m_stop{false};
    int m_keepAliveCount = 0;  // of the receiving thread

    mutable QMutex m_mutex;  // guards what follows, and is free while something is sent
    std::shared_ptr<CClientMQ> m_client;
    int m_connects = 0;
    bool m_isClosed = false;
};
