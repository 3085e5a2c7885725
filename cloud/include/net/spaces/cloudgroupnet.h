#pragma once
// The groups, in which users share folders and files, on the classic API.
//
// A group's root folder has the group's id. Operations on several entries succeed when one of them does; the
// result tells which.
#include "base/api.h"
#include "net/spaces/spaceframe.h"

class CLOUD_API CloudGroupNet : public SpaceNet {
public:
    explicit CloudGroupNet(const QString& account);

    qint64 getUploadFileUrl(const CloudNetUploadRequestParam&, CloudNetUploadResponse&, const HashProgress&,
                            const QString& groupId) override;
    qint64 getDownloadFileUrl(const CloudNetDownloadRequestParam&, QString& url, QString& cdnUrl,
                              const QString& groupId) override;

    // Pages count from 1. A page with an entry that can't be read fails as a whole.
    qint64 queryList(FileList&, int& total, const QString& groupId, const int& page, const int& pageSize) override;
    qint64 queryContentList(const CloudContentReqBase&, FileList&, int& total, QString*) override;
    qint64 queryMember(const CloudContentReqBase&, FileList&, int& total) override;

    qint64 createCatalog(const opCloudContentReq&, QSharedPointer<CloudFolder>&) override;
    // problem: why the service doesn't take the name. newName: the folder's, which the service may have
    // changed.
    qint64 modifyContent(const opCloudContentReq&, QString& problem, QString* newName) override;
    qint64 deleteContent(const opCloudContentReq&, opCloudContentRes&) override;
    qint64 moveContent(const opCloudContentReq&, opCloudContentRes&) override;
    qint64 getContentFromPerson(const opCloudContentReq&, opCloudContentRes&) override;
    qint64 copyToPerson(const opCloudContentReq&, opCloudContentRes&) override;
    qint64 createAsyncTaks(const opCloudContentReq&, QString& taskId) override;

    // The last half year of the group's activity, the newest first.
    qint64 queryDynamicInfo(const CloudContentReqBase&, QVector<QSharedPointer<UserLatestDynamicInfo>>&,
                            int& total) override;
    qint64 createUserDynamicInfo(FilePtr) override;

private:
    struct EntryKeys;
    qint64 changeEntries(const Request&, const EntryKeys&, const opCloudContentReq&, opCloudContentRes&);
};
