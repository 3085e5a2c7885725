#pragma once
// Creates upload folders again that have vanished at the service, with the missing folders above them.
//
// The thread that has a folder's run creates it. Other threads that need the folder wait for that run and then use the
// new id. They only wait for folders above their own, so there is no deadlock. If a folder can't be created here, the
// loop for folders tries again, and may let it fail with everything below it.
#include <QString>
#include <functional>

#include "base/records/cloudfolder.h"

class FolderRepair {
public:
    using StopTest = std::function<bool()>;

    // Creates the folder again, whose id `goneSid` the service no longer knows. Returns 0 if it has a new id.
    // ParentNotRepaired: it couldn't be created, or has no upload task because it is the target of the whole upload.
    static qint64 recreate(const QString& folderLsid, const QString& goneSid, const StopTest& isStopped, int level = 0);
    // Creates the folder after the service has refused it because the folder above is missing. That one is created
    // first.
    static qint64 makeWithParents(const QSharedPointer<CloudFolder>& folder, const StopTest& isStopped, int level = 0);
};
