#include <gtest/gtest.h>

#include "exchanges.h"
#include "slicedruns.h"

namespace {
class DownloadTo : public testing::TestWithParam<std::tuple<DiskKind, Cloud::Scheme>> {
protected:
    TransferKit kit{std::get<0>(GetParam())};
    Cloud::Scheme scheme = std::get<1>(GetParam());
};

TEST_P(DownloadTo, PutsEveryByteInItsPlace) {
    const QByteArray remote = noise(3_MiB + 12345);
    kit.cloud.put("a.bin", remote);
    const QString url = kit.cloud.downloadAddress("a.bin", scheme);

    const Outcome whole = downloadWhole(url, kit.path("whole"));
    EXPECT_EQ(0, whole.code);
    EXPECT_EQ(remote.size(), whole.progress);
    EXPECT_TRUE(whole.isOnDisk);
    EXPECT_EQ(remote, readFile(kit.path("whole")));

    // The download of a range changes no bytes around it, and skips the `done` bytes that are there already.
    writeFile(kit.path("part"), QByteArray(int(3_MiB), 'x'));
    const qint64 start = 1000003, end = 2500000, done = 700001;
    const Outcome part = download({url, kit.path("part"), start, end, done});
    EXPECT_EQ(0, part.code);
    EXPECT_EQ(end - start + 1, part.progress);
    QByteArray expected(int(3_MiB), 'x');
    expected.replace(int(start + done), int(end - start - done + 1),
                     remote.mid(int(start + done), int(end - start - done + 1)));
    EXPECT_EQ(expected, readFile(kit.path("part")));

    // A range that reaches past the end of the remote file ends at the file's end.
    const Outcome tail = download({url, kit.path("part"), 3_MiB, 4_MiB});
    EXPECT_EQ(0, tail.code);
    EXPECT_EQ(12345, tail.partSize);
    EXPECT_EQ(remote.mid(int(3_MiB)), readFile(kit.path("part")).mid(int(3_MiB)));
}

// If the remote file is empty, or the local file has all its bytes, servers refuse the request for the rest. The
// download must still succeed.
TEST_P(DownloadTo, WhatHasNoBytesToSendArrives) {
    kit.cloud.put("empty", QByteArray());
    const QString url = kit.cloud.downloadAddress("empty", scheme);
    writeFile(kit.path("whole"), "what was there");
    EXPECT_EQ(0, downloadWhole(url, kit.path("whole")).code);
    EXPECT_EQ(0, QFileInfo(kit.path("whole")).size());

    writeFile(kit.path("range"), {});
    const Outcome range = download({url, kit.path("range"), 0, 99});  // as if the remote file still had 100 bytes
    EXPECT_EQ(0, range.code);
    EXPECT_EQ(0, range.partSize);
    EXPECT_EQ(0, QFileInfo(kit.path("range")).size());

    Checkpoints checkpoints;
    const SlicedDownload sliced{kit.path("part"), kit.path("sliced"), sourceOf({}), 1000, [=] { return url; }};
    EXPECT_EQ(0, sliced.run());
    EXPECT_TRUE(QFile::exists(kit.path("sliced")) && readFile(kit.path("sliced")).isEmpty());

    const QByteArray remote = noise(1000);
    kit.cloud.put("a.bin", remote);
    writeFile(kit.path("complete"), remote);
    EXPECT_EQ(0, downloadWhole(kit.cloud.downloadAddress("a.bin", scheme), kit.path("complete"), 1000).code);
    EXPECT_EQ(remote, readFile(kit.path("complete")));
    writeFile(kit.path("longer"), remote + "x");
    EXPECT_EQ(416, downloadWhole(kit.cloud.downloadAddress("a.bin", scheme), kit.path("longer"), 1001).code);
}

INSTANTIATE_TEST_SUITE_P(Disks, DownloadTo,
                         testing::Combine(testing::Values(DiskKind::SolidState, DiskKind::Rotating),
                                          testing::Values(Cloud::Http, Cloud::Https)));
}  // namespace
