#pragma once
// A folder at the service, or the task of a folder. A task also counts the files and folders below it.
//
// Several threads may change the lists of children at once. A task's counters are atomic and aren't stored in the
// database.
#include <QSet>

#include "base/api.h"
#include "base/records/cloudfilebase.h"

struct CLOUD_API CloudFolderNumbers {
    QAtomicInt catalogType{0};
    QAtomicInt isFixedDir{0};  // 1: the service has made this folder, and nobody may change it
    QAtomicInt totalRecord{0};

    // Only for top folders: how many file tasks are below, in total and in each state. Stopped ones count as finished.
    QAtomicInt totalChildCount{0};
    QAtomicInt finishedChildCount{0};
    QAtomicInt errorChildCount{0};
    QAtomicInt pausedChildCount{0};
    QAtomicInt downloadingChildCount{0};
    QAtomicInt uploadingChildCount{0};
    // Uploads that are being hashed, or that ask for an address.
    QAtomicInt preparingChildCount{0};
    // For an upload: the folders below, and how many of them the service has.
    QAtomicInt dirCreateTotal{0};
    QAtomicInt dirCreateDone{0};
    // For a download: how many files and folders it has at the service (0: unknown), and how many the scan has found.
    QAtomicInt totalFileCount{0};
    QAtomicInt totalDirCount{0};
    QAtomicInt scanFileCount{0};
    QAtomicInt scanDirCount{0};
    // While an account's tasks are loaded after a login: the progress in percent, and how many tasks are loaded.
    QAtomicInt restoreProgress{0};
    QAtomicInt loadedChildren{0};
};

class CLOUD_API CloudFolder : public CloudFileBase, public CloudFolderNumbers {
#define CLOUDFOLDER_FIELDS(X)                                   \
    X(QVector<int>, Children)       /* row ids in list order */ \
    X(QVector<int>, folderChildren) /* the same, but only folders */
    RECORD_FIELDS(CLOUDFOLDER_FIELDS)

public:
    CloudFolder() { nodeType = NodeFolder; }
    CloudFolder(const CloudFolder&) = default;
    CloudFolder& operator=(const CloudFolder&) = default;

    void appendChildren(int id);
    void pushFrontChildren(int id);
    void deleteChildren(int id);
    void clearChildren();
    int childrenAt(int index) const;  // -1 outside the list
    int childrenSize() const;
    int indexOfChildren(int id) const;  // -1 if it isn't in the list

    // The lsids of the child tasks, in order of creation. Each is listed once.
    QVector<QString> getChildrenLsid() const { return m_childTasks.get(&ChildTasks::inOrder); }
    void setChildrenLsid(const QVector<QString>& lsids);
    void appendChildrenLsid(const QString& lsid);  // does nothing if it is in the list already

    // True if this folder was never listed, or if its list is older than maxAgeSeconds.
    bool isInvalid(int maxAgeSeconds) const;

private:
    struct ChildTasks {
        QVector<QString> inOrder;
        QSet<QString> known;
    };
    GuardedValues<ChildTasks> m_childTasks;
};
