#include "transfer/slicecheckpoints.h"

#include <atomic>

#include "db/clouddiskdb.h"

namespace {
class TaskDatabase : public SliceCheckpoints {
    bool flush(const QVector<SliceDownloadInfo>& slices) override {
        return CloudDiskDb::instance()->flushSliceDownloadProgress(slices);
    }
    bool flush(const QVector<SliceUploadInfo>& slices) override {
        return CloudDiskDb::instance()->flushSliceUploadProgress(slices);
    }
    bool fetch(const QString& lsid, QVector<SliceDownloadInfo>& slices) override {
        return CloudDiskDb::instance()->fetchSliceDownloadInfo(lsid, slices);
    }
    bool add(const QVector<SliceDownloadInfo>& slices) override {
        return CloudDiskDb::instance()->addSliceDownloadInfo(slices);
    }
    bool removeDownload(const QString& lsid) override {
        return CloudDiskDb::instance()->deleteSliceDownloadInfo(lsid);
    }
};

std::atomic<SliceCheckpoints*> chosenStore{nullptr};
}  // namespace

SliceCheckpoints& SliceCheckpoints::store() {
    static auto& taskDatabase = *new TaskDatabase;  // slices may outlive the library's statics
    SliceCheckpoints* const chosen = chosenStore;
    return chosen ? *chosen : taskDatabase;
}

void SliceCheckpoints::setStore(SliceCheckpoints* store) {
    chosenStore = store;
}
