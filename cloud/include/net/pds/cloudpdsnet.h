#pragma once
// The PDS API's client for the personal disk, and for the safe box after setSessionid(). It also uploads to families
// and groups: those requests go by the account's "group" route.
#include "base/api.h"
#include "net/pds/pdsdrivenet.h"

class CLOUD_API CloudPDSNet : public PdsDriveNet {
public:
    explicit CloudPDSNet(const QString& account);

    // Finds the account's route for a module, in any letter case, and puts its two addresses into the map as "https"
    // and "http". Returns false if there is none.
    bool getRountAddr(const QString& module, QMap<QString, QString>& addresses) const;

    // ---- uploads in batches, and uploads to families and groups (cloudpdsnet_upload.cpp) ----
    qint64 uploadBatchCreateFiles(FileList& files, FileList& created, FileList& failed) override;
    qint64 batchUploadComplete(FileList& files) override;
    using PdsDriveNet::uploadComplete;
    qint64 uploadComplete(int businessType, const Params&, CloudNetUploadPDSResponse&) override;

    // ---- files and folders (cloudpdsnet_files.cpp) ----
    qint64 getBatchDownloadFileUrls(const FileList& files, FileList& found, FileList& failed) override;
    qint64 batchTrash(const batchTrashData&, QString& taskId) override;
    qint64 batchRestore(const batchTrashData&, QString& taskId) override;
    qint64 batchDelete(const batchTrashData&, QString& taskId) override;
    qint64 recyclebinClear(const batchTrashData&, QString& taskId) override;
    qint64 batchMove(const H5MoveContentsParam&, QString& taskId) override;
    qint64 checkExits(QString parentFileId, QString fileName, const QString& host, bool& exist, QString* fileType,
                      QString* fileId);

    // Gets a token that logs the user in at another service. sourceId names that service.
    qint64 queryTempTicket(const QString& sourceId, QString& token) { return queryTempTicketV2(sourceId, token); }
    qint64 queryTempTicketV2(const QString& sourceId, QString& token);

protected:
    net::Endpoint endpoint(const Request&) const override;
    bool maySend(const CloudNetUploadRequestPDSParam&) const override;
    const Request& creation(int businessType) const override;
    const Request& partUrls(int businessType) const override;
    HashKind hashFor(const CloudNetUploadRequestPDSParam&) override;
    HashKind hashForParts(int businessType, const Params&) const override;
    void describePlace(const CloudNetUploadRequestPDSParam&, QJsonObject& body) const override;
    void describeParts(int businessType, const Params&, QJsonObject& body) const override;
    qint64 askForTimeline(const IndividualContent&, QString& answer) override;

private:
    static HashKind sharedHash(const QString& name);  // the hash algorithm for families and groups
    // Hashes a local file and writes its part of a batch request into body. Returns false if the file can't be sent.
    bool describeForBatch(CloudFile&, const HashKind&, bool mustBeNew, QByteArray& body, struct CreatedUpload&) const;
    net::Endpoint groupRoute() const;
    void addUserRegion(QJsonObject& body) const;
    Call inBatch(Call call) const;

    QString m_albumUrl;
};
