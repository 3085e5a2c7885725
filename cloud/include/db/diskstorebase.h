#pragma once
// The base class of CloudDiskDb and CloudDiskPDSDb. It has what both offer beside transfer tasks: a history of played
// videos, and access to the transfer lists of older versions.
#include "base/api.h"
#include "base/db/dbbase.h"
#include "base/records/cloudfilebase.h"
#include "base/records/historyvideolist.h"

class CLOUD_API DiskStoreBase : public DbBase {
public:
    // --- Play history ---

    // A video is found by its account and vId. The members that change or delete return 1, also if the video has no
    // row. They return 0 if a statement fails, and -1 for a null record.
    QVector<QSharedPointer<HistoryVideoList>> getHistoryVideoList(int accountId);  // the latest 100, newest first
    // Adds a row for the video and returns the row's id, or -1. With lookFirst, if the video has a row already, it
    // returns the id of that row and adds none.
    int addHistoryVideoRecord(QSharedPointer<HistoryVideoList> video, bool lookFirst);
    // Sets the time in the video's row to now, and the name to that of the record.
    int updateHVRecordUpdateTime(QSharedPointer<HistoryVideoList>& video);
    int delHistoryVideoRecord(QSharedPointer<HistoryVideoList>& video);  // only if the name is the same, too
    int delHistoryVideoRecord(QVector<QSharedPointer<HistoryVideoList>>& videos);
    int delAllHistoryVideoRecordByAccountId(int accountId);

    // --- Transfer lists of older versions ---

    // Older versions kept transfer tasks in the table of the classic tree. There the account's row has a child row for
    // transfers. The children of this row are "upload list", "download list" and "finish list", and their children are
    // the tasks. Only the file of CloudDiskDb has this table.
    //
    // The first three members return the id of a row, or -1 if there is none.
    int getOldAccountId(QString accountName);
    int getOldTransListId(int accountRow);  // also -1 if ICloud has loaded the lists: then they mustn't be imported
    int getOldFileListId(const QString& listName, int transferListRow);
    // Returns the tasks of a list, oldest first. A record's id is that of its row in the old table. The same row always
    // gets the same lsid, so that a repeated import recognises the tasks that it has stored already.
    QVector<CloudFileBasePtr> getOldCloudFileList(int listRow, int accountId);
    bool delOldCloudFileList(int row);

protected:
    DiskStoreBase(const char* storeName, const QString& file, const QString& folder);

    // Translate codes of older versions into those of today.
    static int checkNodetype(int oldCode);
    static int checkOpertype(int oldCode);

private:
    bool hasTree();

    const char* const m_storeName;  // for the log
};
