/*
 * Turns exceptions into the code Failed, so that callers handle one kind of failure, and names a
 * lack of free files as the cause of an unclear failure.
 */
#include "cache/taskcodes.h"

#include "base/log.h"
#include "platform/freefiles.h"

qint64 task::codeOf(const std::function<qint64()>& work) {
    try {
        return work();
    } catch (const std::exception& error) {
        CLOUD_LOG(level::error) << " the work on a task threw, err = " << error.what();
    } catch (...) {
        CLOUD_LOG(level::error) << " the work on a task threw";
    }
    return Failed;
}

qint64 task::causeOf(qint64 failure) {
    // Other codes are returned unchanged, even without free files.
    const bool isInDoubt = failure == Failed || failure == FileUnreadable || failure == NoRoomForFile ||
                           failure == DiskFull || isUnreachable(failure);
    return isInDoubt && !hasFreeFiles() ? NoFreeFile : failure;
}
