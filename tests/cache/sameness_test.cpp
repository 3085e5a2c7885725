#include "cache/sameness.h"

#include <gtest/gtest.h>

#include "cache/taskstatus.h"

namespace {

TEST(Sameness, TheServicePutsOneNumberBeforeAnExtensionOrAtTheEnd) {
    const struct {
        const char *found, *asked;
        bool isSame;
    } cases[] = {
        {"a.txt", "a.txt", true},           {"a(1).txt", "a.txt", true},
        {"a(1)(12).txt", "a(1).txt", true}, {"a.tar(3).gz", "a.tar.gz", true},
        {"a(3).tar.gz", "a.tar.gz", true},  {"Trips(2)", "Trips", true},
        {"(1).env", ".env", true},          {"Budget (2025).txt", "Budget (2024).txt", false},
        {"a(2).txt", "a(1).txt", false},    {"a.txt", "a(1).txt", false},
        {"a(1)b.txt", "ab.txt", false},     {"a().txt", "a.txt", false},
        {"a(x).txt", "a.txt", false},       {"a(1)(2).txt", "a.txt", false},
    };
    for (const auto& each : cases)
        EXPECT_EQ(same::isNameOrNumbered(each.found, each.asked), each.isSame) << each.found << " for " << each.asked;
}

TEST(Sameness, OnlyWhatCameIntoBeingAfterTheRequestIsItsOutcome) {
    constexpr qint64 Asked = 1'800'000'000, Hour = 3600;
    const auto at = [](qint64 seconds) { return QDateTime::fromSecsSinceEpoch(seconds, Qt::UTC); };
    CloudFile found;
    found.setname("notes(1).txt");
    found.setHASH("AB");
    const same::Request request{"notes.txt", "ab", Asked};
    EXPECT_FALSE(same::isOutcome(found, request)) << "nobody knows how old it is";
    for (const auto& [made, isOurs] :
         {std::pair(Asked - 1, false), {Asked, true}, {Asked + 60, true}, {Asked + Hour, false}}) {
        found.setcreateTime(at(made));
        EXPECT_EQ(same::isOutcome(found, request), isOurs) << made - Asked;
    }
    found.setuploadTime(at(Asked));
    EXPECT_TRUE(same::isOutcome(found, request)) << "the other is the time of a picture";
    EXPECT_FALSE(same::isOutcome(found, {"notes.txt", {}, Asked})) << "a file for a folder";
    EXPECT_FALSE(same::isOutcome(found, {"notes.txt", "ab", 0}));
    EXPECT_FALSE(same::isSettled(Asked, Asked + 60));
    EXPECT_TRUE(same::isSettled(Asked, Asked + Hour));
}

TEST(Sameness, ALocalCopyIsJudgedByWhatItsTaskHasBrought) {
    const FileStamp stamp{1, 2, 3, 4}, saved{1, 2, 3, 5};
    CloudFile arrived;
    arrived.setsid("f");
    arrived.setMD5("ab");
    arrived.status = STATUS_DOWN_FINISH;
    same::noteStamp(arrived, stamp);
    CloudFile asked(arrived);
    EXPECT_EQ(same::localCopy(&arrived, asked, stamp), same::LocalCopy::Asked);
    EXPECT_EQ(same::localCopy(&arrived, asked, saved), same::LocalCopy::Edited);
    asked.setMD5("cd");
    EXPECT_EQ(same::localCopy(&arrived, asked, stamp), same::LocalCopy::Outdated);
    asked.businessType = 1;
    EXPECT_EQ(same::localCopy(&arrived, asked, stamp), same::LocalCopy::Unknown) << "the same id in another space";
    EXPECT_EQ(same::localCopy(nullptr, asked, stamp), same::LocalCopy::Unknown);
}

TEST(Sameness, WhatIsOverOrStoppedIsNoLongerAskedFor) {
    CloudFile known;
    known.operType = OperUpload;
    known.setlocalPath("/home/a.txt");
    known.setpsid("top");
    known.status = STATUS_UP_PAUSE;
    CloudFile asked(known);
    EXPECT_TRUE(same::isAskedFor(known, asked));
    known.status = STATUS_UP_STOP;
    EXPECT_FALSE(same::isAskedFor(known, asked));
    known.status = STATUS_UP_WAIT;
    asked.setbusinessRootSid("another family");
    EXPECT_FALSE(same::isAskedFor(known, asked));
}

}  // namespace
