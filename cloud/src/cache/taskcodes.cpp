#include "cache/taskcodes.h"

#include "base/log.h"
#include "cache/taskstatus.h"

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

bool task::goesOnAfterLogin(int status, qint64 error) {
    const bool hasFailed = state(status) == State::Held && error != Ok;
    return hasFailed ? !isFinalOwnError(error) : state(status) != State::Held && !isOver(status);
}
