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
    // Prepares the upload up to the first byte. Then the task has an address for the bytes, and goAndComplete() of
    // another object goes on from there.
    qint64 begin();

private:
    CloudNetUploadRequestPDSParam describe() override;
    bool isAnnounced() const;
    qint64 findFormer(CloudNetUploadRequestPDSParam& request) override;
    qint64 recreateFolder() override;
    SliceScheduler& scheduler() override;
    bool repeatsCreation() const override { return false; }  // go() tries again, but first searches for the file

    qint64 complete();

    SliceScheduler m_few{1}, m_many{3};
    // The file's hash, if beginUploads() has stored it. Empty as soon as the service may have created the file.
    AnnouncedUpload m_announced;
};
