#pragma once
// The classic API's client for groups, in which users share folders and files.
//
// A group's root folder has the group's id. An operation on several entries is a success if at least one entry
// succeeds; the result then lists which did and which didn't.
#include "base/api.h"
#include "net/spaces/spaceframe.h"

class CLOUD_API CloudGroupNet : public SpaceNet {
public:
    explicit CloudGroupNet(const QString& account);

    qint64 getUploadFileUrl(const CloudNetUploadRequestParam&, CloudNetUploadResponse&, const HashProgress&,
                            const QString& groupId) override;
    qint64 getDownloadFileUrl(const CloudNetDownloadRequestParam&, QString& url, QString& cdnUrl,
                              const QString& groupId) override;

    // The first page is 1. queryContentList() returns Failed if the page has a file or folder that can't be read.
    qint64 queryList(FileList&, int& total, const QString& groupId, const int& page, const int& pageSize) override;
    qint64 queryContentList(const CloudContentReqBase&, FileList&, int& total, QString*) override;
    qint64 queryMember(const CloudContentReqBase&, FileList&, int& total) override;

    qint64 createCatalog(const opCloudContentReq&, QSharedPointer<CloudFolder>&) override;
    // Renames a file or folder. With the errors NameRefusedByGroup and NameTakenInGroup, problem receives the service's
    // reason. newName receives the new name of a folder, which the service may have changed.
    qint64 modifyContent(const opCloudContentReq&, QString& problem, QString* newName) override;
    qint64 deleteContent(const opCloudContentReq&, opCloudContentRes&) override;
    qint64 moveContent(const opCloudContentReq&, opCloudContentRes&) override;
    qint64 getContentFromPerson(const opCloudContentReq&, opCloudContentRes&) override;
    qint64 copyToPerson(const opCloudContentReq&, opCloudContentRes&) override;
    qint64 createAsyncTaks(const opCloudContentReq&, QString& taskId) override;

    // Lists one page of the group's activity in the last six months, newest first.
    qint64 queryDynamicInfo(const CloudContentReqBase&, QVector<QSharedPointer<UserLatestDynamicInfo>>&,
                            int& total) override;
    qint64 createUserDynamicInfo(FilePtr) override;

private:
    struct EntryKeys;
    qint64 changeEntries(const Request&, const EntryKeys&, const opCloudContentReq&, opCloudContentRes&);
};
