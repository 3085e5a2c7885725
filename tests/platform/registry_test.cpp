/*
 * Checks that the registry store keeps its values when several writers, a full disk, a damaged
 * file or a killed process get in the way. The fixture points XDG_CONFIG_HOME to a temporary
 * folder, so each test begins with an empty store and leaves the user's own alone. Peers are
 * second processes that run the PEER blocks and use the same store through that variable.
 */
#include "platform/registry.h"

#include <QDir>
#include <QTemporaryDir>
#include <thread>

#include "fulldisk.h"
#include "peer.h"
#include "platform/filetruth.h"
#include "wholefiles.h"

namespace {
struct RegistryStore : testing::Test {
    QTemporaryDir dir;
    // Read before the constructor's body changes the variable, so that the destructor can put the
    // earlier value back.
    const QByteArray before = qgetenv("XDG_CONFIG_HOME");
    RegistryStore() { qputenv("XDG_CONFIG_HOME", dir.path().toUtf8()); }
    ~RegistryStore() override { qputenv("XDG_CONFIG_HOME", before); }
};
const QString key = "Software\\maker\\client\\";
constexpr int writes = 20;

// Each writer has a key of its own, so the writers compete only for the store as a whole. If one
// wrote back an outdated copy, values of another would be missing.
void writeMany(const QString& writer) {
    for (int i = 0; i < writes; ++i) EXPECT_TRUE(Registry::write(key + writer, QString::number(i), "1"));
}
}  // namespace

PEER(WritesManyValues) { writeMany("peer"); }

TEST_F(RegistryStore, KeepsWhatEveryProcessAndThreadWrites) {
    // The peer and both threads write at the same time. All 60 values, 20 from each writer, must
    // be there afterwards.
    Peer peer("WritesManyValues", {});
    std::thread first(writeMany, "first"), second(writeMany, "second");
    first.join();
    second.join();
    ASSERT_TRUE(peer.succeeds());
    for (const char* writer : {"peer", "first", "second"})
        for (int i = 0; i < writes; ++i)
            EXPECT_EQ(Registry::read(key + writer, QString::number(i)), "1") << writer << i;
}

TEST_F(RegistryStore, AKeyExistsOnceMadeAndMayEndInABackslash) {
    EXPECT_FALSE(Registry::keyExists(key));
    EXPECT_EQ(Registry::read(key, "name"), "");
    EXPECT_TRUE(Registry::createKey(key));
    // A key with and without the backslash at its end is the same key, so the test changes between
    // both forms.
    EXPECT_TRUE(Registry::keyExists(key.chopped(1)));
    EXPECT_TRUE(Registry::write(key.chopped(1), "name", QString::fromUtf8("Wert ä")));
    // Making a key that exists must keep its values.
    EXPECT_TRUE(Registry::createKey(key));
    EXPECT_EQ(Registry::read(key, "name"), QString::fromUtf8("Wert ä"));
}

TEST_F(RegistryStore, AFullDiskLeavesWhatWasWritten) {
    ASSERT_TRUE(Registry::write(key, "name", "value"));
    {
        const FullDisk full;
        // The write has to report its failure. The old value is read after the block, when the
        // disk is no longer full.
        EXPECT_FALSE(Registry::write(key, "name", QString(FullDisk::room, 'x')));
    }
    EXPECT_EQ(Registry::read(key, "name"), "value");
}

TEST_F(RegistryStore, ADamagedStoreIsKeptBesideANewOne) {
    const QString file = dir.filePath("sorvelbrinta/registry.json");
    ASSERT_TRUE(QDir(dir.path()).mkpath("sorvelbrinta"));
    QStringList kept;
    // One file is cut off in the middle, the other is empty. An empty file counts as damaged too,
    // and is kept like the first.
    for (const QByteArray& damaged : {QByteArray("{ half a "), QByteArray()}) {
        writeFile(file, damaged);
        kept << QString();
        EXPECT_TRUE(Registry::write(key, "name", "new", &kept.last()));
        EXPECT_EQ(Registry::read(key, "name"), "new");
        EXPECT_EQ(readFile(kept.last()), damaged);
    }
    // With equal names, the second damaged file would have replaced the first one.
    EXPECT_NE(kept[0], kept[1]);
}

PEER(TakesATurnAndStays) {
    QFile turn(qEnvironmentVariable("XDG_CONFIG_HOME") + "/sorvelbrinta/registry.json.lock");
    EXPECT_TRUE(turn.open(QIODevice::ReadWrite) && takeForMyself(turn));
    std::puts("taken");
    // Output to a pipe is buffered, so without this the test would wait for a word that hasn't
    // been sent.
    std::fflush(stdout);
    std::this_thread::sleep_for(std::chrono::minutes(1));
}

TEST_F(RegistryStore, AKilledWriterKeepsNobodyOut) {
    // Creates the store's folder as well, which the peer needs because opening the lock file
    // doesn't create folders.
    ASSERT_TRUE(Registry::createKey(key));
    {
        // The peer ends with this block, long before its minute is over and while it still holds
        // the turn. The write below succeeds only if the turn ends with its process.
        Peer peer("TakesATurnAndStays", {});
        ASSERT_TRUE(peer.waitForOutput("taken"));
    }
    EXPECT_TRUE(Registry::write(key, "name", "value"));
}
