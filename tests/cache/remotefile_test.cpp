#include "cache/remotefile.h"

#include <gtest/gtest.h>

#include "cache/taskstatus.h"
#include "db/clouddisktables.h"

using remote::State;

static CloudFile upload(const char* sid, qint64 askedAt, const char* taskId) {
    CloudFile file;
    file.setsid(sid);
    file.askedAt = askedAt;
    file.settaskId(taskId);
    return file;
}

TEST(RemoteFile, HasAStateForEachCombinationOfFields) {
    const struct {
        const char *sid, *taskId;
        State withoutTime, withTime;
    } rows[] = {
        {"", "", State::None, State::MaybeThere},
        {"", "upload", State::None, State::MaybeThere},
        {"file", "", State::NotOurs, State::KnownFile},
        {"file", "upload", State::NotOurs, State::KnownUpload},
    };
    for (const auto& row : rows) {
        EXPECT_EQ(remote::state(upload(row.sid, 0, row.taskId)), row.withoutTime) << row.sid << row.taskId;
        EXPECT_EQ(remote::state(upload(row.sid, 7, row.taskId)), row.withTime) << row.sid << row.taskId;
    }
}

TEST(RemoteFile, IsForgottenOrNoLongerOurs) {
    const auto stateAfter = [](const TaskFacts& facts) {
        CloudFile file = upload("file", 7, "upload");
        for (const auto& [field, value] : facts) downUpTasks().table().assign(file, field, value);
        return remote::state(file);
    };
    EXPECT_EQ(stateAfter(remote::forgotten()), State::None);
    EXPECT_EQ(stateAfter(remote::nothingIsOurs()), State::NotOurs);
}

TEST(RemoteFile, IsSentOnlyIfChangedWhenRequestedAgain) {
    CloudFile file = upload("file", 7, "");
    EXPECT_FALSE(remote::isSentOnlyIfChanged(file));
    file.status2 = STAGE_DONE;
    EXPECT_TRUE(remote::isSentOnlyIfChanged(file));
    file.currentSize = 5;  // it has just finished
    EXPECT_FALSE(remote::isSentOnlyIfChanged(file));
}
