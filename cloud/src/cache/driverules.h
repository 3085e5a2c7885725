#pragma once
// What the task book does differently on each drive. Its code asks for one of these rules, not for the drive. To see
// what a rule decides, search for its name.
#include "cache/taskbook.h"

class DriveRules {
    TaskBook::Shape m_drive;
    static constexpr bool yes = true, no = false;
    bool on(bool disk, bool mounted, bool classic) const {
        return m_drive == TaskBook::Shape::Tree ? disk : m_drive == TaskBook::Shape::Files ? mounted : classic;
    }

public:
    explicit DriveRules(TaskBook::Shape drive) : m_drive(drive) {}

    // Formatted by hand, so that the drives stand side by side. On the classic tree nothing lies in a folder's task, so
    // most rules have no effect there.
    // clang-format off
    //                               disk  mounted  classic
    bool tasksLieInFolders      = on(yes,  yes,     no);
    bool tasksNameTopFolder     = on(yes,  no,      no);   // no: it is found through the folders above
    bool namesTasksByRowId      = on(no,   yes,     no);   // yes: queues and lists leave a task out until it has a row
    bool writesAtOnce           = on(no,   no,      yes);  // what the book changes, except while a task runs
    bool hostsBeginTransfers    = on(no,   yes,     no);   // without a queue

    bool listsFiles             = on(no,   yes,     yes);  // each by itself, and folders only if they have failed
    bool sendsClearedAgain      = on(no,   yes,     no);   // cleared files, if their folder vanishes at the service
    bool trustsFolderSizes      = on(yes,  no,      yes);  // that the service and the folder's row tell
    bool foldersCountForLimit   = on(yes,  no,      yes);  // of downloads

    bool pausesFolders          = on(yes,  no,      yes);  // no: only files. Their folders are still made and scanned
    bool showsPausingAndSent    = on(yes,  no,      no);   // no: such a file is paused at once, or still running
    bool finishesEmptiedFolders = on(no,   yes,     no);   // if a stop leaves nothing unfinished. no: only downloads
    bool reopensFinishedFolders = on(no,   yes,     no);   // as soon as something in a top folder is unfinished

    bool makesFoldersBeforeScan = on(no,   yes,     no);   // the top folders of uploads
    bool marksSubfoldersAsDue   = on(yes,  no,      yes);  // for a scan. no: only top folders

    bool keepsTasksPaused       = on(no,   yes,     no);   // if an upload's folder fails. no: only for lack of a login
    bool filesBlameFolderName   = on(no,   yes,     no);   // if the service has refused it (ParentNameInvalid)
    bool foldersTakeFileErrors  = on(yes,  no,      yes);  // if every file has failed
    bool retriesFinalErrors     = on(yes,  no,      yes);  // by a login or goOn(): the folder may be the cause
    // clang-format on
};
