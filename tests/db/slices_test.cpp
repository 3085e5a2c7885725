#include "diskdbtest.h"

using Slices = DiskDbTest;

namespace {
template <class Slice>
Slice slice(const QString& lsid, int partIndex) {
    Slice slice;
    slice.lsid = lsid;
    slice.partIndex = partIndex;
    return slice;
}
}  // namespace

TEST_F(Slices, ADownloadGoesOnWhereItStood) {
    QVector<SliceDownloadInfo> slices;
    for (const int part : {3, 1, 2}) slices << slice<SliceDownloadInfo>("it's", part);
    ASSERT_TRUE(db().addSliceDownloadInfo(slices));
    ASSERT_TRUE(db().addSliceDownloadInfo(slice<SliceDownloadInfo>("other", 1)));
    slices[0].state = SliceFinished;
    slices[0].writeBytes = 5'000'000'000;
    EXPECT_TRUE(db().modifySliceDownloadInfo(slices));

    close();
    ASSERT_TRUE(db().fetchSliceDownloadInfo("it's", slices));
    ASSERT_EQ(slices.size(), 3);
    for (int i = 0; i < 3; ++i) EXPECT_EQ(slices[i].partIndex, i + 1);
    EXPECT_EQ(slices[2].state, SliceFinished);
    EXPECT_EQ(slices[2].writeBytes, 5'000'000'000);

    SliceDownloadInfo one;
    EXPECT_TRUE(db().deleteSliceDownloadInfo("it's", 2));
    EXPECT_FALSE(db().fetchSliceDownloadInfo("it's", 2, one));
    EXPECT_TRUE(db().fetchSliceDownloadInfo("it's", 3, one));
    EXPECT_EQ(one.writeBytes, 5'000'000'000);
    EXPECT_TRUE(db().deleteSliceDownloadInfo("it's"));
    EXPECT_TRUE(db().fetchSliceDownloadInfo("it's", slices));
    EXPECT_TRUE(slices.isEmpty());
    EXPECT_TRUE(db().fetchSliceDownloadInfo("other", 1, one));
}

TEST_F(Slices, AnUploadKeepsItsRangesAddressesAndHashWords) {
    auto first = slice<SliceUploadInfo>("a", 1), second = slice<SliceUploadInfo>("a", 2);
    second.sid = "sid";
    second.partUint = second.partSize = 6'000'000'000;
    second.partDigest = "digest";
    second.rangeBegin = 6'000'000'000;
    second.rangeEnd = 11'999'999'999;
    second.uploadUrl = "u";
    second.cdnUploadUrl = "c";
    second.hashCtx = {0xFFFFFFFF, 1, 2, 3, 4, 5, 6, quint64(-1)};
    ASSERT_TRUE(db().addSliceUploadInfo({second, first}));
    second.sendBytes = 7'000'000'000;
    second.state = SliceRunning;
    second.uploadUrl = "u2";
    EXPECT_TRUE(db().flushSliceUploadProgress({second}));

    QVector<SliceUploadInfo> read;
    ASSERT_TRUE(db().fetchSliceUploadInfo("a", read));
    ASSERT_EQ(read.size(), 2);
    EXPECT_EQ(read[1].uploadUrl, "u") << "progress only";
    EXPECT_TRUE(db().updateSliceUploadUrl({second}));
    ASSERT_TRUE(db().fetchSliceUploadInfo("a", 2, read[1]));
    EXPECT_EQ(read[1].sid, "sid");
    EXPECT_EQ(read[1].partUint, second.partUint);
    EXPECT_EQ(read[1].partSize, second.partSize);
    EXPECT_EQ(read[1].partDigest, "digest");
    EXPECT_EQ(read[1].rangeBegin, second.rangeBegin);
    EXPECT_EQ(read[1].rangeEnd, second.rangeEnd);
    EXPECT_EQ(read[1].uploadUrl, "u2");
    EXPECT_EQ(read[1].cdnUploadUrl, "c");
    EXPECT_EQ(read[1].hashCtx, second.hashCtx);
    EXPECT_EQ(read[1].sendBytes, second.sendBytes);
    EXPECT_EQ(read[1].state, SliceRunning);

    ASSERT_TRUE(db().addSliceUploadInfo(second));
    ASSERT_TRUE(db().fetchSliceUploadInfo("a", read));
    EXPECT_EQ(read.size(), 2) << "a part counts once, however often it is stored";
}

TEST_F(Slices, AListIsStoredWholeOrNotAtAll) {
    db();
    for (const char* table : {"SliceDownloadInfo", "SliceUploadInfo"})
        ASSERT_TRUE(File().run(QString("CREATE UNIQUE INDEX one%1 ON %1 (lsid, partIndex)").arg(table)));
    EXPECT_FALSE(db().addSliceDownloadInfo({slice<SliceDownloadInfo>("a", 1), slice<SliceDownloadInfo>("a", 1)}));
    EXPECT_FALSE(db().addSliceUploadInfo({slice<SliceUploadInfo>("a", 1), slice<SliceUploadInfo>("a", 1)}));
    EXPECT_EQ(answer("SELECT (SELECT COUNT(*) FROM SliceDownloadInfo) + (SELECT COUNT(*) FROM SliceUploadInfo)"), "0");
    EXPECT_TRUE(db().addSliceDownloadInfo(QVector<SliceDownloadInfo>()));
    EXPECT_TRUE(db().flushSliceUploadProgress({slice<SliceUploadInfo>("unknown", 1)}));

    ASSERT_TRUE(File().run("DROP TABLE SliceUploadInfo"));
    QVector<SliceUploadInfo> slices;
    EXPECT_FALSE(db().flushSliceUploadProgress({slice<SliceUploadInfo>("a", 1)}));
    EXPECT_FALSE(db().updateSliceUploadUrl({slice<SliceUploadInfo>("a", 1)}));
    EXPECT_FALSE(db().fetchSliceUploadInfo("a", slices)) << "no checkpoints and no answer are two things";
}
