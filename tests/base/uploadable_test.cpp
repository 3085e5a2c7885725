/*
 * Counts the files that forEachUploadable() reports for a folder with links, once leaving the
 * links out and once following them.
 */
#include "base/files/uploadable.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QFile>
#include <QTemporaryDir>

TEST(Uploadable, ACountFollowsLinksWhereTheRoadDoes) {
    const QTemporaryDir dir;
    const QString folder = dir.filePath("folder"), other = dir.filePath("other");
    for (const QString& path : {folder, other}) ASSERT_TRUE(QDir().mkpath(path));
    for (const QString& path : {folder + "/own", other + "/1", other + "/2"})
        ASSERT_TRUE(QFile(path).open(QFile::WriteOnly));
    // The link `back` leads into its own folder, so a walk that follows links must notice the
    // circle.
    ASSERT_TRUE(QFile::link(other, folder + "/linked") && QFile::link(folder, folder + "/back"));
    const auto count = [&](Links links) {
        int files = 0;
        // Returns false from the hundredth file on, as a bound for a walk in circles.
        forEachUploadable(
            folder, [&](const QString&) { return ++files < 100; }, links);
        return files;
    };
    EXPECT_EQ(count(Links::LeftOut), 1);
    // own, 1 and 2; `back` adds nothing.
    EXPECT_EQ(count(Links::Followed), 3);
}
