/*
 * Checks rules of the cloud data records: what a copy keeps, when a cached listing is too old and
 * how pages are numbered. Each test builds its records in memory and shares nothing with the
 * others.
 */
#include <gtest/gtest.h>

#include "base/records/blockdata.h"
#include "base/records/changeskininfo.h"
#include "base/records/historyvideolist.h"
#include "base/records/notify.h"
#include "base/records/requests.h"

TEST(Records, ACopiedSpaceKeepsTheFieldsOfEveryLevel) {
    auto family = QSharedPointer<CloudFamily>::create();
    family->setsid("f1");
    family->cloudType = 3;
    family->setcloudDesc("home");
    family->setaccountInfo({"13800001234", "1"});
    family->appendChildren(7);

    // Copies the object, not the pointer, so the later changes to family must not show up here.
    const CloudFamily copy(*family);
    family->setcloudDesc("changed");
    family->appendChildren(8);
    EXPECT_EQ(copy.getsid(), "f1");
    EXPECT_EQ(copy.cloudType, 3);
    EXPECT_EQ(copy.getcloudDesc(), "home");
    EXPECT_EQ(copy.getaccountInfo().account, "13800001234");
    EXPECT_EQ(copy.childrenSize(), 1);

    const CloudFileBasePtr node = family;  // a family is a group, too
    EXPECT_TRUE(node.dynamicCast<CloudGroup>());
    EXPECT_FALSE(node.dynamicCast<CloudPhoto>());
}

TEST(Records, AListingGrowsOldWhateverTheClockDoes) {
    CloudFolder folder;
    EXPECT_TRUE(folder.isInvalid(600));
    // An age of -700 puts the creation time 700 seconds ahead, as after the clock was set back. It
    // must count as old, or the listing could stay valid far too long.
    for (const auto& [age, isOld] : {std::pair(5, false), {700, true}, {-700, true}}) {
        folder.setcacheCreateTime(QDateTime::currentDateTime().addSecs(-age));
        EXPECT_EQ(folder.isInvalid(600), isOld) << age;
    }
}

TEST(Records, PagesCountFromOneAndLeaveNothingOut) {
    CloudRange page;
    page.pageSize = 50;
    EXPECT_EQ(page.begin(), 1);
    const int lastOfFirst = page.end();
    page.toPage = 2;
    // If page 1 ends at 50, page 2 runs from 51 to 100.
    EXPECT_EQ(page.begin(), lastOfFirst + 1);
    EXPECT_EQ(page.end() - page.begin() + 1, 50);
}
