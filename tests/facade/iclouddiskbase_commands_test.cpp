// What a person's clicks do to transfers, whatever these are doing at that moment.
#include "tests/facade/facadetest.h"
#include "tests/schedule/fakedisk.h"

class Commands : public FacadeTest {
protected:
    enum { Uploads = 1, Downloads = 2, Finished = 3 };
    enum { Pause = 1, Start = 2, Stop = 3, PauseAll = 4, StartAll = 5, StopAll = 6 };

    static TaskBook& book() { return cache().book(); }
    static int click(int operation, const QVector<QString>& lsids = {}, int type = Uploads) {
        return disk().h5OperateTransferEx(user(), type, operation, lsids, {}, 7, "tag");
    }
    CloudFileBasePtr task(const QString& name) const {
        for (const auto& task : book().all())
            if (task->getname() == name) return task;
        return {};
    }
    QString lsid(const QString& name) const { return task(name)->getlsid(); }
    int status(const QString& name) const {
        const auto found = task(name);
        return found ? int(found->status) : -1;
    }
    void beginUpload(const QString& name) {
        transfers.hold();
        ASSERT_EQ(uploadAll({put(name, "text")}), 0);
        ASSERT_TRUE(eventually([&] { return transfers.inWork() == 1; }));
    }

    FakeDisk transfers;
};

TEST_F(Commands, APauseStopsATransferAndAStartRightAfterItGoesOn) {
    beginUpload("a.txt");
    click(Pause, {lsid("a.txt")});
    EXPECT_TRUE(eventually([&] { return status("a.txt") == STATUS_UP_PAUSE; }));
    EXPECT_EQ(transfers.inWork(), 0);

    click(Start, {lsid("a.txt")});
    ASSERT_TRUE(eventually([&] { return transfers.inWork() == 1; }));
    click(Pause, {lsid("a.txt")});
    click(Start, {lsid("a.txt")});
    transfers.letGo();
    EXPECT_TRUE(eventually([&] { return status("a.txt") == STATUS_UP_FINISH; }));
    EXPECT_EQ(transfers.done(), QStringList{"a.txt"});
}

TEST_F(Commands, WhatIsStoppedStaysSo) {
    beginUpload("a.txt");
    const QString key = lsid("a.txt");
    click(Stop, {key});
    EXPECT_EQ(status("a.txt"), STATUS_UP_STOP);
    click(Start, {key});
    click(Pause, {key});
    transfers.letGo();
    EXPECT_TRUE(eventually([&] { return transfers.inWork() == 0; }));
    EXPECT_EQ(status("a.txt"), STATUS_UP_STOP);
    EXPECT_EQ(transfers.done(), QStringList());
}
