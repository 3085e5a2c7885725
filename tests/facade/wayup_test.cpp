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
