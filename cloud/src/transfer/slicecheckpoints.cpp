#include "transfer/slicecheckpoints.h"

#include <atomic>

#include "db/clouddiskdb.h"

namespace {

class TaskDatabase : public SliceCheckpoints {
public:
    bool flush(const QVector<SliceDownloadInfo>& slices) override { return db()->flushSliceDownloadProgress(slices); }
    bool flush(const QVector<SliceUploadInfo>& slices) override { return db()->flushSliceUploadProgress(slices); }
    bool fetch(const QString& lsid, QVector<SliceDownloadInfo>& slices) override {
        return db()->fetchSliceDownloadInfo(lsid, slices);
    }
    bool add(const QVector<SliceDownloadInfo>& slices) override { return db()->addSliceDownloadInfo(slices); }
    bool removeDownload(const QString& lsid) override { return db()->deleteSliceDownloadInfo(lsid); }

private:
    static CloudDiskDb* db() { return CloudDiskDb::instance(); }
};

std::atomic<SliceCheckpoints*> chosenStore{nullptr};
}  // namespace

SliceCheckpoints& SliceCheckpoints::store() {
    // Never destroyed, because transfers may still be ending when the process exits.
    static auto* const database = new TaskDatabase;
    SliceCheckpoints* const chosen = chosenStore;
    return chosen ? *chosen : *database;
}

void SliceCheckpoints::setStore(SliceCheckpoints* store) { chosenStore = store; }
