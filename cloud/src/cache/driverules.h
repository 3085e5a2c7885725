#pragma once
// What the task book does differently on each drive. Its code doesn't ask which drive it serves, but for one of these
// rules. To see what a rule decides, search for its name.
#include "cache/taskbook.h"

class DriveRules {
    TaskBook::Shape m_drive;
    static constexpr bool yes = true, no = false;
    bool on(bool disk, bool mounted, bool classic) const {
        return m_drive == TaskBook::Shape::Tree ? disk : m_drive == TaskBook::Shape::Files ? mounted : classic;
    }

public:
    explicit DriveRules(TaskBook::Shape drive) : m_drive(drive) {}

    // Formatted by hand, so that the drives stand side by side. The classic tree has no tasks for folders, so most
    // rules have no effect there.
    // clang-format off
    //                               disk  mounted  classic
    bool tasksLieInFolders      = on(yes,  yes,     no);
    bool tasksNameTopFolder     = on(yes,  no,      no);   // no: it is found through the folders above
    bool namesTasksByRowId      = on(no,   yes,     no);   // yes: queues and lists leave a task out until it has a row
    bool writesAtOnce           = on(no,   no,      yes);  // yes: each changed row, except while its task runs
    bool hostsBeginTransfers    = on(no,   yes,     no);   // yes: a host may begin a transfer itself, without a queue

    bool listsFiles             = on(no,   yes,     yes);  // yes: lists show files, and folders only if they failed
                                                           // no: lists show what is at the top
    bool sendsClearedAgain      = on(no,   yes,     no);   // yes: if a folder has to be made again, its uploaded files
                                                           // are sent again, also those cleared from the list
    bool trustsFolderSizes      = on(yes,  no,      yes);  // no: a top folder's sums come from its tasks alone
    bool foldersCountForLimit   = on(yes,  no,      yes);  // yes: folders count for the limit of downloads, too

    bool pausesFolders          = on(yes,  no,      yes);  // no: only files. Paused folders are still made and scanned
    bool showsPausingAndSent    = on(yes,  no,      no);   // no: pausing files are "paused", and sent ones "running"
    bool finishesEmptiedFolders = on(no,   yes,     no);   // yes: top folders that exist, if a stop leaves no work
                                                           // no: only downloads in which files have arrived
    bool reopensFinishedFolders = on(no,   yes,     no);   // yes: a top folder waits again if a task in it isn't over

    bool makesFoldersBeforeScan = on(no,   yes,     no);   // yes: an upload's top folder doesn't wait for its scan
    bool marksSubfoldersAsDue   = on(yes,  no,      yes);  // yes: for a scan. no: only their top folder is marked

    bool keepsTasksPaused       = on(no,   yes,     no);   // yes: if an upload's folder fails, paused tasks in it don't
                                                           // no: they fail, too, except for lack of a login
    bool filesBlameFolderName   = on(no,   yes,     no);   // yes: if it was refused, the files' errors say so
    bool foldersTakeFileErrors  = on(yes,  no,      yes);  // yes: a top folder gets a file's error if every file failed
    bool retriesFinalErrors     = on(yes,  no,      yes);  // yes: by a login or goOn(), because the cause of a file's
                                                           // error may be its folder. no: only if the user starts it
    // clang-format on
};
