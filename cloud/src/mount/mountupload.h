#pragma once
// An upload to the mounted drive. Asked twice, this service makes two files, the second under another name: it never
// says that one is there already. So whoever asks again looks in the folder for what came of the first time.
#include "cache/taskcodes.h"
#include "disk/pdsupload.h"

class MountUpload : public PdsUpload {
public:
    MountUpload(const TaskRunPtr& run, const QSharedPointer<CloudFile>& file,
                const QSharedPointer<CloudNetPDSBase>& net)
        : PdsUpload(run, file, net, {}) {}

    // With all that belongs to it; nothing is left to be reported.
    qint64 goAndComplete();

private:
    qint64 findUnheard(CloudNetUploadRequestPDSParam& request) override;
    qint64 makeFolderAnew() override;
    SliceScheduler& scheduler() override;
    bool repeatsCreation() const override { return false; }  // it has to look for the first file before

    qint64 complete();

    SliceScheduler m_few{1}, m_many{3};
};
