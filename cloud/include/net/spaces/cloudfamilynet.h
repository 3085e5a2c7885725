#pragma once
// The classic API's client for families, whose members share folders, files and photo albums.
//
// A request's catalogType chooses the part of the family: 111 means its list of albums, 112 an album, 113 its music.
// Most other values mean its folders.
//
// Deleting several entries is a success if at least one is deleted; the result lists which were. Copying several
// entries returns an error if the service reports one as failed; the result then lists only the copies before it.
#include "base/api.h"
#include "net/spaces/spaceframe.h"

class CLOUD_API CloudFamilyNet : public SpaceNet {
public:
    explicit CloudFamilyNet(const QString& account);

    qint64 getUploadFileUrl(const CloudNetUploadRequestParam&, CloudNetUploadResponse&, const HashProgress&,
                            const QString& familyId) override;
    qint64 getDownloadFileUrl(const CloudNetDownloadRequestParam&, QString& url, QString& cdnUrl,
                              const QString& familyId) override;

    // The first page is 1. If a file or folder in the answer can't be read, the listing returns Failed. The list then
    // holds the entries before it.
    qint64 queryList(FileList&, int& total, const QString& familyId, const int& page, const int& pageSize) override;
    qint64 queryMember(const CloudContentReqBase&, FileList&, int& total) override;
    qint64 queryContentList(const CloudContentReqBase&, FileList&, int& total, QString* path) override;
    qint64 getCatalogInfo(const CloudContentReqBase&, QVector<QSharedPointer<CloudFolder>>&) override;
    qint64 queryDynamicInfo(const CloudContentReqBase&, QVector<QSharedPointer<UserLatestDynamicInfo>>&,
                            int& total) override;
    // Asks how much storage the account's families have together, and how much of it is free. Stores both in
    // AccountManager, too, if this is the current account.
    qint64 getDiskInfo(CloudDiskInfo&) override;

    qint64 createCatalog(const opCloudContentReq&, QSharedPointer<CloudFolder>&) override;
    // Renames a file, folder or album. newName receives the new name of a file, which the service may have changed.
    qint64 modifyContent(const opCloudContentReq&, QString&, QString* newName) override;
    qint64 deleteContent(const opCloudContentReq&, opCloudContentRes&) override;
    qint64 getContentFromPerson(const opCloudContentReq&, opCloudContentRes&) override;
    qint64 copyToPerson(const opCloudContentReq&, opCloudContentRes&) override;
    qint64 copyContents(const opCloudContentReq&, opCloudContentRes&) override;
    qint64 createAsyncTaks(const opCloudContentReq&, QString& taskId) override;

    static void DateTimeConvertsToUTC(QDateTime time, QString& out);
    static bool isListedInAlbums(const QString& fileName);  // false: albums accept the file, but never list it

private:
    qint64 queryFolder(const CloudContentReqBase&, FileList&, int& total, QString* path);
    qint64 queryAlbums(const CloudContentReqBase&, FileList&, int& total);
    qint64 queryAlbum(const CloudContentReqBase&, FileList&, int& total);
    // Notes in an entry to which family and space it belongs, and its path at the service.
    void place(CloudFileBase& node, const QString& familyId, const QString& path, int businessType) const;

    qint64 createFolder(const opCloudContentReq&, CloudFolder&);
    qint64 createAlbum(const opCloudContentReq&, CloudFolder&);
    qint64 deleteFiles(const opCloudContentReq&, opCloudContentRes&);
    qint64 deleteFolders(const opCloudContentReq&, opCloudContentRes&);
    qint64 deleteAlbum(const opCloudContentReq&, opCloudContentRes&);
    qint64 copy(const Request&, const QJsonObject& body, opCloudContentRes&);
};
