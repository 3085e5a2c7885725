// Local files on their whole way to the service.
#include "service/drive.h"
#include "tests/facade/facadetest.h"

class WayUp : public FacadeTest {};

TEST_F(WayUp, AFolderArrivesWhole) {
    for (int i = 0; i < 60; i++) {
        const QString name = QString("up/a/%1/%2/f%3.txt").arg(i % 3).arg(i % 5).arg(i);
        put(name, QByteArray("text ") + QByteArray::number(i));
    }
    QDir().mkpath(path("up/a/empty/too"));
    ASSERT_EQ(uploadAll({path("up/a")}), 0);
    const auto root = cache().book().roots(Direction::Up).first();
    EXPECT_TRUE(eventually([&] { return root->status == STATUS_UP_FINISH; }));
    EXPECT_EQ(service.tree(), localTree(path("up")));
}

// A pause ends the transfer of the bytes, whatever it is doing; a start goes on with what has arrived.
TEST_F(WayUp, APauseInTheMiddleOfTheBytesStopsThem) {
    service.slow(2 << 20);
    ASSERT_EQ(uploadAll({put("up/big.bin", QByteArray(24 << 20, 'x'))}), 0);
    const auto task = cache().book().roots(Direction::Up).first();
    ASSERT_TRUE(eventually([&] { return task->currentSize > 0; }));
    const QVector<QString> lsids{task->getlsid()};

    QElapsedTimer clock;
    clock.start();
    disk().pause(lsids, 1, false);
    EXPECT_TRUE(eventually([&] { return task->status == STATUS_UP_PAUSE; }));
    EXPECT_LT(clock.elapsed(), 3000);
    EXPECT_FALSE(cache().book().hasRun(task->getlsid()));

    service.clearFaults();
    disk().start(lsids, 1, false);
    EXPECT_TRUE(eventually([&] { return task->status == STATUS_UP_FINISH; }));
    EXPECT_EQ(service.tree(), localTree(path("up")));
}
