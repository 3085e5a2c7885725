#pragma once
// Folders of an upload that have vanished at the service are made anew, with those above them that are gone, too.
//
// A folder is made by whoever has its run; others that need it wait for that run and take the new id. Everybody
// waits for folders above his own only, so nobody waits in a ring. What can't be made here goes to the loop for
// folders, which has the last word and fails the folder with all that lies below it.
#include <QString>
#include <functional>

#include "base/records/cloudfolder.h"

class FolderRepair {
public:
    using StopTest = std::function<bool()>;

    // goneSid: the id under which the service didn't find it. 0: it has a new one. ParentNotRepaired: it hasn't, or
    // no task is there for it, since the target of the whole upload is gone.
    static qint64 makeAnew(const QString& folderLsid, const QString& goneSid, const StopTest& isStopped, int level = 0);
    // The folder itself, which the service refused for want of the one above.
    static qint64 makeWithParents(const QSharedPointer<CloudFolder>& folder, const StopTest& isStopped, int level = 0);
};
