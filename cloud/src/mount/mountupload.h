#pragma once
// An upload to the mounted drive. Asked twice, this service makes two files, the second under another name: it never
// says that one is there already. So whoever asks again looks in the folder for what came of the first time.
#include "cache/taskcodes.h"
#include "disk/pdsupload.h"
#include "net/pds/uploadtasks.h"

class MountUpload : public PdsUpload {
public:
    MountUpload(const TaskRunPtr& run, const QSharedPointer<CloudFile>& file,
                const QSharedPointer<CloudNetPDSBase>& net, const AnnouncedUpload& announced)
        : PdsUpload(run, file, net, {}), m_announced(announced) {}

    // With all that belongs to it; nothing is left to be reported.
    qint64 goAndComplete();
    // The same up to the first byte: then the task has an address that nobody has used, and goAndComplete() of another one
    // goes on from there.
    qint64 begin();

private:
    CloudNetUploadRequestPDSParam describe() override;
    bool isAnnounced() const;
    qint64 findFormer(CloudNetUploadRequestPDSParam& request) override;
    qint64 makeFolderAnew() override;
    SliceScheduler& scheduler() override;
    bool repeatsCreation() const override { return false; }  // it has to look for the first file before

    qint64 complete();

    SliceScheduler m_few{1}, m_many{3};
    AnnouncedUpload m_announced;  // noted already, although nobody has asked for it yet
};
