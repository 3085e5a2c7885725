#pragma once
// The base of two managers with the PDS API: that of the disk (disk/clouddiskpdsmanager.h) and that of the mounted
// drive (mount/cloudmountpdsmanager.h). It lists folders and sends the requests of pages.
//
// Functions work on the caller's thread with a client of their own, and most return 0 for success.
#include <QJsonObject>
#include <QList>
#include <QSharedPointer>
#include <QVector>
#include <atomic>

#include "base/api.h"
#include "base/async/guarded.h"
#include "base/records/cloudfile.h"
#include "base/records/cloudfolder.h"
#include "base/records/requests.h"
#include "net/pds/cloudnetpdsbase.h"
#include "net/pds/records.h"

class TaskStore;

class CLOUD_API PdsDisk {
public:
    using Files = QVector<QSharedPointer<CloudFileBase>>;

    // ---- values that the host keeps here ----
    void setHost(QString host) { m_host.set(host); }
    QString getHost() const { return m_host.get(); }
    void setPort(int port) { m_port = port; }
    int getPort() const { return m_port; }
    QJsonObject QstringToJson(const QString& text);

    // ---- listings (pdsdisk_listings.cpp) ----
    qint64 refreshDirInfo(int id, Files& nodes);
    qint64 refreshGeneralDir(QSharedPointer<CloudFolder> folder, Files& nodes);
    // Adds the next page to nodes. Returns MorePages while others follow.
    qint64 refreshGeneralDirPart(QSharedPointer<CloudFolder> folder, CloudContentReqBase& request, Files& nodes);
    qint64 refreshDirGroupOrFamily(QSharedPointer<CloudFolder> folder, Files& nodes);
    qint64 fetchFileList(QSharedPointer<CloudFolder> folder, Files& page, CloudContentReqBase& request);
    qint64 requestList(const H5fileListParam& request, QList<QSharedPointer<CloudFileBase>>& nodes, int& total);

    // ---- what pages ask for (pdsdisk_pages.cpp) ----
    qint64 h5DeleteContentsAsync(const batchTrashData& request, QString& taskId);
    qint64 h5RestoreContentsAsync(const batchTrashData& request, QString& taskId);
    qint64 h5BatchDelete(const batchTrashData& request, QString& taskId);
    qint64 h5RecyclebinClear(const batchTrashData& request, QString& taskId);
    qint64 h5GetFileVerInfo(const CloudContentReqBase& request, QString& answer);
    virtual qint64 h5MgtFileVer(const CloudContentReqBase& request);
    qint64 h5TransferContentsAsync(const H5TransferContentsPDSParam& request, QString& taskId);
    qint64 h5GetVideoData(const H5VideoDataParam& request, QString& answer);
    qint64 h5GetIndividualContent(const IndividualContent& request, QString& answer);
    qint64 h5GetDownloadUrl(const CloudH5DownloadRequest& request, QString& url);
    qint64 h5QueryTaskAsync(const InAsyncTaskPDSParam& request, OutAsyncTaskPDSParam& answer);
    qint64 passthrough(QString account, const QString& url, const QString& request, QString& response, bool xmlToJson,
                       bool toBase64);
    qint64 passthrough(const QString& url, const QString& request, QString& response, bool xmlToJson, bool toBase64);
    int getZavizoWebAuthenticationUrl(QSharedPointer<CloudFileBase> task, QString& url);

    // ---- the folder of captured videos ----
    qint64 createVideoCapDir(QString account, QString& folderId);
    bool getVideoCapUpload() { return m_videoCapUpload; }
    void resetVideoCapUpload() { m_videoCapUpload = false; }

protected:
    using Client = QSharedPointer<CloudNetPDSBase>;
    using Relay = qint64 (CloudNetPDSBase::*)(const QString&, const QString&, QString&, bool, bool);

    PdsDisk() = default;
    virtual ~PdsDisk() = default;

    static constexpr int TypeOfTask = 20;  // tells getCloudNetEx() to use the task's own business type
    // Returns a client that is logged in for this business type, or null with the reason in code.
    virtual Client getCloudNetEx(QSharedPointer<CloudFileBase> task, qint64& code, int businessType) = 0;
    // Returns a client for the account that a page names, or null.
    virtual Client makeClient(const QString& account, int businessType, const QString& sessionId) = 0;
    virtual TaskStore& store() const = 0;

    Client clientFor(const char* operation, const QString& account, int businessType = PersonalPds,
                     const QString& sessionId = {});
    // Returns whether a copy or move to a family, a group or the safe box (`target`) would end in the client's own
    // space: a request names no space, and "/" is the top of the client's. Callers can use the id of a family or group
    // instead of "/".
    static bool missesSpace(int client, int target, const QString& folder);
    qint64 relay(const char* operation, Relay send, const QString& account, const QString& url, const QString& request,
                 QString& response, bool xmlToJson, bool toBase64);
    bool isVideoCapture(const CloudFileBase& file) const;

    std::atomic<bool> m_videoCapUpload{false};

private:
    std::atomic<int> m_port{0};
    cloudcore::Guarded<QString> m_host, m_videoCapDirId;
};
