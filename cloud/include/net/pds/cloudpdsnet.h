#pragma once
// The personal drive on the PDS API; the safe box too, once it has a session. Uploads to shared spaces go
// through it as well, by the account's "group" route.
#include "base/api.h"
#include "net/pds/pdsdrivenet.h"

class CLOUD_API CloudPDSNet : public PdsDriveNet {
public:
    explicit CloudPDSNet(const QString& account);

    // Routes of the account by module name, letter case aside: map entries "https" and "http".
    bool getRountAddr(const QString& module, QMap<QString, QString>& addresses) const;

    // ---- uploads in batches, and to the spaces that people share (cloudpdsnet_upload.cpp) ----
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

    // A token for one other service, named by its source id.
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
    static HashKind sharedHash(const QString& name);  // families and groups name their own
    // False when the local file can't be sent.
    bool describeForBatch(CloudFile&, const HashKind&, bool keepsName, QByteArray& body, struct CreatedUpload&) const;
    net::Endpoint groupRoute() const;
    void addUserRegion(QJsonObject& body) const;
    Call inBatch(Call call) const;

    QString m_albumUrl;
};
