#pragma once
// The mounted drive on the PDS API: a drive of its own beside the personal one, on a route of its own.
//
// An account has it once it was switched on. Requests go by the account's "mount" route and nowhere else: without one
// they fail, those for the drive itself with NoRoute after they have looked for it once more.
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

    // Learn what this client lacks: the drive's address and how it names contents; the user's id at the service.
    void InitUrl();
    void initUserId();
    void setMountHashName(const QString& name) { m_hashName = name; }
    qint64 getContentHashAlgorithm(const QString& userId, QString& hashName) override;

    // ---- the drive itself; an empty owner means the account's user ----
    qint64 getMountDisk(const QString& owner, MountDiskBaseInfo& info);  // keeps its sizes in AccountManager, too
    qint64 createMountDisk(const QString& owner, MountDiskBaseInfo& info);
    qint64 parserGetMountDiskInfo(const QString& answer, MountDiskBaseInfo& info);
    qint64 parserCreateMountDiskInfo(const QString& answer, MountDiskBaseInfo& info);

    qint64 getUploadFilePDSUrl(const CloudNetUploadRequestPDSParam&, CloudNetUploadPDSResponse&) override;
    using PdsDriveNet::parserFileList;
    using PdsDriveNet::parserUploadedParts;

    // ---- what pages ask for, with bodies of their own: a task at the service does the work ----
    qint64 mountBatchTrash(const batchTrashData&, QString& taskId) override;
    qint64 mountBatchRestore(const batchTrashData&, QString& taskId) override;
    qint64 mountBatchDelete(const batchTrashData&, QString& taskId) override;
    qint64 mountRecyclebinClear(const batchTrashData&, QString& taskId) override;
    qint64 mountBatchMove(const batchTrashData&, QString& taskId, OutAsyncTaskPDSParam&) override;
    qint64 mountFileGetTask(const InAsyncTaskPDSParam&, OutAsyncTaskPDSParam&) override;

    qint64 queryTempTicket(const QString& sourceId, QString& token);  // a token for one other service

protected:
    Headers standardHeaders(const Request&) override;
    net::Endpoint endpoint(const Request&) const override;
    bool hasSafeBox() const override { return false; }
    const Request& creation(int businessType) const override;
    void describePlace(const CloudNetUploadRequestPDSParam&, QJsonObject& body) const override;
    void describeParts(int, const Params&, QJsonObject&) const override {}
    bool saysParallel(bool hasParts) const override { return hasParts; }
    void describeDownload(QJsonObject&) const override {}  // the service decides
    qint64 askForTimeline(const IndividualContent&, QString& answer) override;

private:
    bool hasRoute() const { return !m_httpsUrl.isEmpty() || !m_httpUrl.isEmpty(); }
    bool takeRoute();
    qint64 askOfUser(const Request&, const char* member, const QString& userId, Reply&);
};
