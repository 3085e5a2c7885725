#pragma once
// Uploads a file by the PDS API. The service first creates the file by its name and hash. Then it gets the content, in
// parts or as a whole. Afterwards the caller reports the upload as complete, unless isAtService().
//
// MountUpload overrides some functions for the mounted drive.
#include "base/slices/slicescheduler.h"
#include "disk/foldersearch.h"
#include "disk/uploadrun.h"
#include "net/pds/cloudnetpdsbase.h"
#include "transfer/slicequeue.h"

class PdsUpload : public UploadRun {
public:
    // Facts about the upload's family or group, such as "hashName", its hash algorithm. Empty for other spaces.
    using Params = QMap<QString, QString>;

    PdsUpload(const TaskRunPtr& run, const QSharedPointer<CloudFile>& file, const QSharedPointer<CloudNetPDSBase>& net,
              const Params& params);

    CloudNetUploadPDSResponse& response() { return m_response; }

protected:
    // Returns the request that creates the upload.
    virtual CloudNetUploadRequestPDSParam describe();
    // Finds the file that the upload may replace (disk/formerversion.h), and puts its id into the request. If that file
    // already has the right content, response() says that it exists. Returns an error if the service couldn't be asked.
    virtual qint64 findFormer(CloudNetUploadRequestPDSParam& request);
    // Called when the upload's target folder has vanished at the service. Returns 0 if it exists again and the task's
    // psid names it.
    virtual qint64 recreateFolder();
    virtual SliceScheduler& scheduler() { return SliceScheduler::upload(); }

    bool hashAndCompare() override;
    // Searches the folder for the file that an earlier request of this task may have created without an answer. If it
    // is there, response() says that it exists.
    qint64 findCopy(const QString& folder);

    const QSharedPointer<CloudNetPDSBase> m_client;
    const Params m_params;
    const int m_space;  // the business type, from TaskStore::spaceOf()

private:
    qint64 resume() override;
    qint64 create() override;
    qint64 send() override;
    void forget() override;
    bool saysForgotten(qint64 code) const override;

    // ---- creating and continuing the upload (pdsupload_urls.cpp) ----
    void chooseForm();
    qint64 askForEnd();
    qint64 askWhyGone();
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

    // ---- sending the bytes ----
    qint64 sendParts();
    qint64 sendAlone();

    CloudNetUploadPDSResponse m_response;
    SliceUploadQueue m_parts;
    bool m_isSliced = false;
    QString m_md5;     // of the hashed content; only for families and groups
    QString m_former;  // digest of the content that the upload replaces
};
