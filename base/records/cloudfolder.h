#pragma once
// A folder: at the service, or a folder task whose counters follow its children.
//
// The child lists are safe to change from several threads; the counters are atomic and memory only.
#include <QSet>

#include "base/api.h"
#include "base/records/cloudfilebase.h"

struct CLOUD_API CloudFolderNumbers {
    QAtomicInt catalogType{0};
    QAtomicInt isFixedDir{0};  // a catalogue that the service made and nobody may change
    QAtomicInt totalRecord{0};

    // Of a folder task at the top. The file tasks below it, together and by what they are doing:
    QAtomicInt totalChildCount{0};
    QAtomicInt finishedChildCount{0};
    QAtomicInt errorChildCount{0};
    QAtomicInt pausedChildCount{0};
    QAtomicInt downloadingChildCount{0};
    QAtomicInt uploadingChildCount{0};
    QAtomicInt preparingChildCount{0};  // being hashed, or asking for an address
    // An upload's folders below it, and those of them that the service has:
    QAtomicInt dirCreateTotal{0};
    QAtomicInt dirCreateDone{0};
    // What a download is to bring by the service's own count, 0 while unknown, and what the scan has found:
    QAtomicInt totalFileCount{0};
    QAtomicInt totalDirCount{0};
    QAtomicInt scanFileCount{0};
    QAtomicInt scanDirCount{0};
    // After a restart: percent, and the tasks loaded so far.
    QAtomicInt restoreProgress{0};
    QAtomicInt loadedChildren{0};
};

class CLOUD_API CloudFolder : public CloudFileBase, public CloudFolderNumbers {
#define CLOUDFOLDER_FIELDS(X)                                   \
    X(QVector<int>, Children)       /* row ids in list order */ \
    X(QVector<int>, folderChildren) /* the same without file rows */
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
    int indexOfChildren(int id) const;  // -1 when absent

    // Child tasks in order of creation, each once.
    QVector<QString> getChildrenLsid() const { return childTasks.get(&ChildTasks::inOrder); }
    void setChildrenLsid(const QVector<QString>& lsids);
    void appendChildrenLsid(const QString& lsid);  // one already listed is left where it is

    // Whether the listing kept here is older than maxAgeSeconds or was never made.
    bool isInvalid(int maxAgeSeconds) const;

private:
    struct ChildTasks {
        QVector<QString> inOrder;
        QSet<QString> known;
    };
    GuardedValues<ChildTasks> childTasks;
};
