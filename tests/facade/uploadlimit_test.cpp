/*
 * Fills the transfer list with 50000 waiting uploads and checks that one more is refused with 502
 * and announced by an event, and that removing a single task makes room again.
 */
#include "tests/facade/facadetest.h"
#include "tests/schedule/fakedisk.h"

using UploadLimit = FacadeTest;

TEST_F(UploadLimit, WhatWouldMakeTheListTooLongIsRefused) {
    constexpr int most = 50000;
    FakeDisk transfers;
    for (int i = 0; i < most; i++) {
        const auto task = QSharedPointer<CloudFile>::create();
        // The lsids are the numbers 0 to 49999, so that "0" can be removed below.
        task->setlsid(QString::number(i));
        task->accountId = user();
        task->operType = OperUpload;
        task->status = STATUS_UP_WAIT;
        cache().book().add(task);
    }
    const QString file = put("a.txt", "text");
    EXPECT_EQ(uploadAll({file}), 502);
    const auto told = this->told();
    EXPECT_TRUE(
        std::any_of(told.begin(), told.end(), [](const Told& news) { return news.event == EventTransferListError; }));
    cache().book().remove({"0"});
    EXPECT_EQ(uploadAll({file}), 0);
    EXPECT_TRUE(eventually([&] { return transfers.done() == QStringList{"a.txt"}; }));
}
