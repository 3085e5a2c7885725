#pragma once
// The families, who share folders, files and photo albums, on the classic API.
//
// A catalogue kind of the host (opCloudContentReq::srcCatalogType and its kin) chooses the part of a family
// that an operation works in: 112 is a photo album, 113 the family's music, others its folders. Operations on
// several entries succeed when one of them does; the result tells which.
#include "base/api.h"
#include "net/spaces/spaceframe.h"

class CLOUD_API CloudFamilyNet : public SpaceNet {
public:
    explicit CloudFamilyNet(const QString& account);

    qint64 getUploadFileUrl(const CloudNetUploadRequestParam&, CloudNetUploadResponse&, const HashProgress&,
                            const QString& familyId) override;
    qint64 getDownloadFileUrl(const CloudNetDownloadRequestParam&, QString& url, QString& cdnUrl,
                              const QString& familyId) override;

    // Pages count from 1. An entry that can't be read ends its listing as a failure; those before it are
    // kept.
    qint64 queryList(FileList&, int& total, const QString& familyId, const int& page, const int& pageSize) override;
    qint64 queryMember(const CloudContentReqBase&, FileList&, int& total) override;
    qint64 queryContentList(const CloudContentReqBase&, FileList&, int& total, QString* path) override;
    qint64 getCatalogInfo(const CloudContentReqBase&, QVector<QSharedPointer<CloudFolder>>&) override;
    qint64 queryDynamicInfo(const CloudContentReqBase&, QVector<QSharedPointer<UserLatestDynamicInfo>>&,
                            int& total) override;
    qint64 getDiskInfo(CloudDiskInfo&) override;  // of the account's families; stored in AccountManager too

    qint64 createCatalog(const opCloudContentReq&, QSharedPointer<CloudFolder>&) override;
    // newName: a file's, which the service may have changed.
    qint64 modifyContent(const opCloudContentReq&, QString&, QString* newName) override;
    qint64 deleteContent(const opCloudContentReq&, opCloudContentRes&) override;
    qint64 getContentFromPerson(const opCloudContentReq&, opCloudContentRes&) override;
    qint64 copyToPerson(const opCloudContentReq&, opCloudContentRes&) override;
    qint64 copyContents(const opCloudContentReq&, opCloudContentRes&) override;
    qint64 createAsyncTaks(const opCloudContentReq&, QString& taskId) override;

    static void DateTimeConvertsToUTC(QDateTime time, QString& out);
    static bool isListedInAlbums(const QString& fileName);  // they take more kinds of files than they show

private:
    qint64 queryFolder(const CloudContentReqBase&, FileList&, int& total, QString* path);
    qint64 queryAlbums(const CloudContentReqBase&, FileList&, int& total);
    qint64 queryAlbum(const CloudContentReqBase&, FileList&, int& total);
    // Where a listing puts its entries.
    void place(CloudFileBase& node, const QString& familyId, const QString& path, int businessType) const;

    qint64 createFolder(const opCloudContentReq&, CloudFolder&);
    qint64 createAlbum(const opCloudContentReq&, CloudFolder&);
    qint64 deleteFiles(const opCloudContentReq&, opCloudContentRes&);
    qint64 deleteFolders(const opCloudContentReq&, opCloudContentRes&);
    qint64 deleteAlbum(const opCloudContentReq&, opCloudContentRes&);
    qint64 copy(const Request&, const QJsonObject& body, opCloudContentRes&);
};
