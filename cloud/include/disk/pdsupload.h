#pragma once
// An upload by the PDS API: created with the file's hash, sent in parts or as a whole, completed by a report.
//
// Another drive with this API has a client and a store of its own, and overrides what it asks in another way.
#include "base/slices/slicescheduler.h"
#include "disk/foldersearch.h"
#include "disk/uploadrun.h"
#include "net/pds/cloudnetpdsbase.h"
#include "transfer/slicequeue.h"

class PdsUpload : public UploadRun {
public:
    using Params = QMap<QString, QString>;  // of a shared space: its id and the name of its hash

    PdsUpload(const TaskRunPtr& run, const QSharedPointer<CloudFile>& file, const QSharedPointer<CloudNetPDSBase>& net,
              const Params& params);

    CloudNetUploadPDSResponse& response() { return m_response; }

protected:
    // What the service is asked to create.
    virtual CloudNetUploadRequestPDSParam describe();
    // The only place that gives a request the id of a file, which then gives way: to a task that has put it there itself,
    // and while it is as that has left it. Else both stay, and the new one gets a number. If nothing has to be asked for,
    // the response says that the file exists. A code: nobody knows yet.
    virtual qint64 findFormer(CloudNetUploadRequestPDSParam& request);
    // The folder that the file was to go to is gone; 0: the task's psid names it again.
    virtual qint64 makeFolderAnew();
    virtual SliceScheduler& scheduler() { return SliceScheduler::upload(); }  // of its parts

    // Somebody may only have touched the local file.
    bool hasSameContent() override;
    // What an earlier request has made of this file in the folder: then the response says that it exists.
    qint64 findCopy(const QString& folder);

    const QSharedPointer<CloudNetPDSBase> m_client;
    const Params m_params;
    const int m_space;  // its business type, by the task's store

private:
    qint64 resume() override;
    qint64 create() override;
    qint64 send() override;
    void forget() override;
    bool saysForgotten(qint64 code) const override;

    // ---- which upload (pdsupload_urls.cpp) ----
    void chooseForm();
    qint64 askForEnd();
    qint64 checkFormer();
    qint64 findGroupPost(CloudNetUploadRequestPDSParam& request);
    qint64 askForUpload(CloudNetUploadRequestPDSParam& request);
    FolderSearch searchIn(const QString& folder);
    qint64 findOutcome(const QString& folder, QString& sid);
    qint64 findOwn(const QString& folder, QString& sid);
    qint64 missMovedFolder();
    void noteContent(TaskRows::Due& row);
    void keepUpload();
    void finishWithoutTransfer(int stage);
    qint64 fetchAddresses(bool allExpired);

    // ---- its bytes ----
    qint64 sendParts();
    qint64 sendAlone();

    CloudNetUploadPDSResponse m_response;
    SliceUploadQueue m_parts;
    bool m_isSliced = false;
    QString m_md5;     // for a shared space, of the content that is announced
    QString m_former;  // the digest of what that is to replace
};
