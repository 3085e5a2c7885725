#pragma once
// The PDS API's client for the mounted drive, which is separate from the personal disk. An account has no mounted drive
// until somebody creates it, for example with createMountDisk().
//
// Requests for files go by the account's "mount" route, and fail if the client doesn't know it. getMountDisk(),
// createMountDisk() and getContentHashAlgorithm() ask the service for a missing route. If they get none, they return
// NoRoute.
#include "base/api.h"
#include "base/records/spaces.h"
#include "net/pds/pdsdrivenet.h"

class CLOUD_API CloudMountPDSNet : public PdsDriveNet {
public:
    enum DriveCode : qint64 {
        NoRoute = 1000013,
        NotYetCreated = 11020006,
        SwitchedOff = result::DriveSwitchedOff,
    };

    explicit CloudMountPDSNet(const QString& account);

    // InitUrl() asks the service for the drive's hash algorithm, and for its route if this client lacks it.
    // initUserId() asks for the user's id if it is missing.
    void InitUrl();
    void initUserId();
    void setMountHashName(const QString& name) { m_hashName = name; }
    qint64 getContentHashAlgorithm(const QString& userId, QString& hashName) override;

    // ---- the drive itself; an empty owner means the account's user ----
    // Also stores the sizes in AccountManager if this is the current account.
    qint64 getMountDisk(const QString& owner, MountDiskBaseInfo& info);
    qint64 createMountDisk(const QString& owner, MountDiskBaseInfo& info);
    qint64 parserGetMountDiskInfo(const QString& answer, MountDiskBaseInfo& info);
    qint64 parserCreateMountDiskInfo(const QString& answer, MountDiskBaseInfo& info);

    qint64 getUploadFilePDSUrl(const CloudNetUploadRequestPDSParam&, CloudNetUploadPDSResponse&) override;
    using PdsDriveNet::parserFileList;
    using PdsDriveNet::parserUploadedParts;

    // ---- operations that the service carries out in the background; mountFileGetTask() asks for their state ----
    qint64 mountBatchTrash(const batchTrashData&, QString& taskId) override;
    qint64 mountBatchRestore(const batchTrashData&, QString& taskId) override;
    qint64 mountBatchDelete(const batchTrashData&, QString& taskId) override;
    qint64 mountRecyclebinClear(const batchTrashData&, QString& taskId) override;
    qint64 mountBatchMove(const batchTrashData&, QString& taskId, OutAsyncTaskPDSParam&) override;
    qint64 mountFileGetTask(const InAsyncTaskPDSParam&, OutAsyncTaskPDSParam&) override;

    // Gets a token that logs the user in at another service. sourceId names that service.
    qint64 queryTempTicket(const QString& sourceId, QString& token);

protected:
    Headers standardHeaders(const Request&) override;
    net::Endpoint endpoint(const Request&) const override;
    bool hasSafeBox() const override { return false; }
    const Request& creation(int businessType) const override;
    void describePlace(const CloudNetUploadRequestPDSParam&, QJsonObject& body) const override;
    void describeParts(int, const Params&, QJsonObject&) const override {}
    bool saysParallel(bool hasParts) const override { return hasParts; }
    void describeDownload(QJsonObject&) const override {}  // no expiry time: the service chooses it
    qint64 askForTimeline(const IndividualContent&, QString& answer) override;

private:
    bool hasRoute() const { return !m_httpsUrl.isEmpty() || !m_httpUrl.isEmpty(); }
    void takeRoute();
    qint64 askOfUser(const Request&, const char* member, const QString& userId, Reply&);
};
