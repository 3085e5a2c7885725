// The library's files contain signed addresses and phone numbers. Other users must not read or lock them.
#include "base/db/dbbase.h"
#include "base/settings.h"
#include "testkit.h"
#include "tests/platform/wholefiles.h"

namespace {
// Writes a table on construction, so the database file and its write-ahead log exist while the
// object lives.
struct Store : DbBase {
    Store() : DbBase("store", "password", "folder") { run("CREATE TABLE IF NOT EXISTS t (n INTEGER)"); }
};
}  // namespace

TEST(KeptFiles, AreTheUsersOwnAlsoThoseOfAnOlderVersion) {
    QTemporaryDir dir;
    DbBase::setDataFolder(dir.path());
    const QString settings = dir.filePath("client/settings.json"), log = dir.filePath("logs/log"),
                  databases = dir.filePath("databases/folder/");
    // Runs twice on the same paths. The first run has to create the files privately; the second
    // finds them with wider rights and has to narrow them.
    const auto use = [&] {
        EXPECT_TRUE(SettingsSingleton::instance()->open(settings));
        EXPECT_TRUE(SettingsSingleton::instance()->setValue("key", "value"));
        SettingsSingleton::destroy();
        EXPECT_TRUE(SpdlogBridge::getInstance().logToFile(log, level::info));
        SpdlogBridge::getInstance().logToConsole(level::warning);
        Store store;
        for (const QString& file : {settings, log, databases + "store.db", databases + "store.db-wal"}) {
            // In Qt's permission bits, 0x0077 covers group and others. A file left at 0x6644 would
            // give 0x0044 here and fail.
            const QFile::Permissions others = QFile::permissions(file) & QFile::Permissions(0x0077);
            EXPECT_TRUE(QFile::exists(file) && !others) << file.toStdString();
        }
        EXPECT_FALSE(QFile::permissions(databases) & QFile::Permissions(0x0077));
    };
    use();
    // The -wal file is not in this list because SQLite normally deletes it when the last
    // connection closes.
    for (const QString& file : {settings, log, databases + "store.db"})
        ASSERT_TRUE(QFile::setPermissions(file, QFile::Permissions(0x6644)));
    ASSERT_TRUE(QFile::setPermissions(databases, QFile::Permissions(0x7755)));
    use();
    DbBase::setDataFolder({});
}
