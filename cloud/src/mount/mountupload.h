#pragma once
// An upload to the mounted drive. If the service is asked twice to create a file there, it creates two, the second
// under another name. So before a request is repeated, the upload searches the folder for the first file.
#include "cache/taskcodes.h"
#include "disk/pdsupload.h"
#include "net/pds/uploadtasks.h"

class MountUpload : public PdsUpload {
public:
    MountUpload(const TaskRunPtr& run, const QSharedPointer<CloudFile>& file,
                const QSharedPointer<CloudNetPDSBase>& net, const AnnouncedUpload& announced)
        : PdsUpload(run, file, net, {}), m_announced(announced) {}

    // Sends the file and tells the service that it is complete.
    qint64 goAndComplete();
    // Begins the upload, but sends no bytes. goAndComplete() of another MountUpload for this task goes on from there.
    qint64 begin();

private:
    CloudNetUploadRequestPDSParam describe() override;
    bool isAnnounced() const;
    qint64 findFormer(CloudNetUploadRequestPDSParam& request) override;
    qint64 recreateFolder() override;
    SliceScheduler& scheduler() override;
    bool repeatsCreation() const override { return false; }  // go() tries again, but first searches for the file

    qint64 untilUnchanged();
    qint64 complete();

    SliceScheduler m_few{1}, m_many{3};
    // The hash that beginUploads() has written to the task's row. Empty as soon as the service may have the file.
    AnnouncedUpload m_announced;
};
