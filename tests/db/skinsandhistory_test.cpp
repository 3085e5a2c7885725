#include "stores.h"

using Skins = Stores;

namespace {
ChangeSkinInfo skin(const QString& id, int h5State = 0) {
    ChangeSkinInfo skin;
    skin.skinId = id;
    skin.skinName = "name of " + id;
    skin.h5State = h5State;
    return skin;
}
}  // namespace

TEST_F(Skins, ASkinKeepsTheUsersChoiceWhileTheServiceChangesIt) {
    ChangeSkinInfo chosen = skin("it's", 1);
    const int id = db().addChangeSkinInfo(chosen);
    ASSERT_GT(id, 0);
    ASSERT_TRUE(db().addChangeSkinInfo({skin("b"), skin("c")}));
    const QString colours = "{\"text\": \"#fff\"}";
    EXPECT_TRUE(db().modifyChangeSkinZipComplete("it's", "/skins/1", 1, colours));
    EXPECT_TRUE(db().modifyChangeSkinIsPush("it's", 1));
    EXPECT_TRUE(db().modifyChangeSkinStatus("none", 1));

    ChangeSkinInfo served = skin("it's");
    served.skinVersion = "2";
    EXPECT_TRUE(db().modifyChangeSkinInfo(served));
    QVector<ChangeSkinInfo> list{skin("before")};
    ASSERT_TRUE(db().fetchChangeSkinInfoByStatus(list, 1));
    ASSERT_EQ(list.size(), 2) << "appended";
    EXPECT_EQ(list[1].Id, -1);
    EXPECT_EQ(list[1].skinVersion, "2");
    EXPECT_EQ(list[1].skinPath, "/skins/1");
    EXPECT_EQ(list[1].configInfo, colours);

    EXPECT_TRUE(db().modifyChangeSkinInfoBarringh5Status(served));
    list.clear();
    ASSERT_TRUE(db().fetchChangeSkinInfo(list));
    ASSERT_EQ(list.size(), 3);
    EXPECT_EQ(list[0].Id, id);
    EXPECT_EQ(list[0].h5State, 1);
    EXPECT_EQ(list[0].isZipComplete, 0);
    EXPECT_EQ(list[0].skinPath, "");
    EXPECT_EQ(list[0].configInfo, colours);
    EXPECT_EQ(list[2].skinName, "name of c");
}

TEST_F(Skins, ABatchKeepsWhatCouldBeStoredAndSaysThatNotAllWas) {
    File file;
    ASSERT_TRUE(
        file.run("CREATE TABLE ChangeSkin (Id INTEGER PRIMARY KEY NOT NULL, skinId TEXT UNIQUE, skinName "
                 "TEXT)"));
    ASSERT_TRUE(file.run("INSERT INTO ChangeSkin (skinId) VALUES ('old')"));
    EXPECT_FALSE(db().addChangeSkinInfo({skin("a"), skin("old"), skin("b")}));
    EXPECT_EQ(answer("SELECT skinId, configInfo FROM ChangeSkin ORDER BY Id"), "old,0;a,;b,");
}

// Two stores keep a history; both work the same way.
template <class Store>
class History : public Stores {
protected:
    static QSharedPointer<HistoryVideoList> video(const QString& id, qint64 time, int accountId = 1) {
        auto video = QSharedPointer<HistoryVideoList>::create();
        video->vId = id;
        video->videoName = "name of " + id;
        video->url = "url of " + id;
        video->accountId = accountId;
        video->updateTime = at(time);
        return video;
    }
};
using HistoryStores = ::testing::Types<CloudDiskDb, CloudDiskPDSDb>;
TYPED_TEST_SUITE(History, HistoryStores);

TYPED_TEST(History, TheLatestHundredVideosAreListed) {
    auto& store = *Singleton<TypeParam>::instance();
    for (int i = 1; i <= 101; ++i) ASSERT_GT(store.addHistoryVideoRecord(this->video(QString::number(i), i), true), 0);
    auto again = this->video("1", 500);
    EXPECT_EQ(store.addHistoryVideoRecord(again, true), 1);
    auto list = store.getHistoryVideoList(1);
    ASSERT_EQ(list.size(), 100);
    EXPECT_EQ(list.first()->vId, "101");
    EXPECT_EQ(list.last()->vId, "2");
    EXPECT_EQ(list.last()->url, "url of 2");
    EXPECT_EQ(list.last()->updateTime, this->at(2));

    store.addHistoryVideoRecord(this->video("1", 1, 2), false);
    again->videoName = "it's";
    EXPECT_EQ(store.updateHVRecordUpdateTime(again), 1);
    list = store.getHistoryVideoList(1);
    EXPECT_EQ(list.first()->videoName, "it's");
    EXPECT_GT(list.first()->updateTime, QDateTime::currentDateTime().addSecs(-60));
    EXPECT_EQ(store.getHistoryVideoList(2)[0]->videoName, "name of 1");
}

TYPED_TEST(History, VideosAreForgotten) {
    auto& store = *Singleton<TypeParam>::instance();
    QVector<QSharedPointer<HistoryVideoList>> all{this->video("a", 1), this->video("b", 2), this->video("c", 3)};
    for (const auto& video : all) store.addHistoryVideoRecord(video, false);
    auto renamed = this->video("a", 1);
    renamed->videoName = "other";
    EXPECT_EQ(store.delHistoryVideoRecord(renamed), 1);
    EXPECT_EQ(store.getHistoryVideoList(1).size(), 3) << "another name, another video";
    EXPECT_EQ(store.delHistoryVideoRecord(all[0]), 1);
    all.removeLast();
    EXPECT_EQ(store.delHistoryVideoRecord(all), 1);
    ASSERT_EQ(store.getHistoryVideoList(1).size(), 1);
    EXPECT_EQ(store.delAllHistoryVideoRecordByAccountId(2), 1);
    EXPECT_EQ(store.getHistoryVideoList(1).size(), 1);
    EXPECT_EQ(store.delAllHistoryVideoRecordByAccountId(1), 1);
    EXPECT_TRUE(store.getHistoryVideoList(1).isEmpty());

    QSharedPointer<HistoryVideoList> none;
    EXPECT_EQ(store.addHistoryVideoRecord(none, true), -1);
    EXPECT_EQ(store.updateHVRecordUpdateTime(none), -1);
    EXPECT_EQ(store.delHistoryVideoRecord(none), -1);
}
