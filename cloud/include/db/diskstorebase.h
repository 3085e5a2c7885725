#pragma once
// What both stores of transfer tasks have beside their tasks: a history of played videos, and a look at the
// transfer lists of older versions. The rules of use are those of the stores.
#include "base/api.h"
#include "base/db/dbbase.h"
#include "base/records/cloudfilebase.h"
#include "base/records/historyvideolist.h"

class CLOUD_API DiskStoreBase : public DbBase {
public:
    // --- Play history ---

    // A video is found by its account and vId. The members that change something give 1, or 0 when a
    // statement failed, and -1 for a null record; a video that isn't in the list is no failure.
    // The 100 latest, newest first.
    QVector<QSharedPointer<HistoryVideoList>> getHistoryVideoList(int accountId);
    // The row's id, or -1. With lookFirst a video that is listed already stays as it is there.
    int addHistoryVideoRecord(QSharedPointer<HistoryVideoList> video, bool lookFirst);
    // Sets the time to now and the name to the record's.
    int updateHVRecordUpdateTime(QSharedPointer<HistoryVideoList>& video);
    int delHistoryVideoRecord(QSharedPointer<HistoryVideoList>& video);  // where the name is the same, too
    int delHistoryVideoRecord(QVector<QSharedPointer<HistoryVideoList>>& videos);
    int delAllHistoryVideoRecordByAccountId(int accountId);

    // --- Transfer lists of older versions ---

    // They are in the table of the classic tree: under the account's row hangs one for transfers, and under
    // it "upload list", "download list" and "finish list" with their tasks. Only the file that the classic
    // tree shares has such a table. These give row ids, -1 when there is none.
    int getOldAccountId(QString accountName);
    int getOldTransListId(int accountRow);  // none either when the classic façade has taken its lists over
    int getOldFileListId(const QString& listName, int transferListRow);
    // The list's tasks, oldest first. A record has its old row's id, its list's row as pid, and an lsid that
    // it gets at every reading, so that a repeated import finds what it has stored.
    QVector<CloudFileBasePtr> getOldCloudFileList(int listRow, int accountId);
    bool delOldCloudFileList(int row);

protected:
    DiskStoreBase(const char* storeName, const QString& file, const QString& folder);

    // Of the client's older versions: a NodeType and an OperType.
    static int checkNodetype(int oldCode);
    static int checkOpertype(int oldCode);

private:
    bool hasTree();

    const char* const storeName;  // for the log
};
