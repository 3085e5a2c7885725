/*
 * Checks texts that several objects, threads and processes share by name: a reader gets a whole
 * text or none, a text lives as long as someone has it open, and each configuration folder has its
 * own. Writers use texts whose content shows a mixture, and a second process, the peer, is killed
 * while writing or ends with its texts still open. Some tests look into /dev/shm to see which
 * files exist there.
 */
#include "platform/sharedtext.h"

#include <QDeadlineTimer>
#include <QDirIterator>
#include <QTemporaryDir>
#include <QUuid>
#include <iostream>
#include <thread>

#include "peer.h"

namespace {
// A new name each time keeps the tests apart from each other and from other runs.
QString freshName() { return "Global\\test " + QUuid::createUuid().toString(); }
QString readFrom(const SharedText& text) {
    QString found;
    EXPECT_TRUE(text.read(found));
    return found;
}
// Each text repeats one letter, so that a test notices a mixture of two texts.
QString nthText(int n) { return QString(1 + n * 7919 % 50000, QChar('a' + n % 26)); }
// An empty text counts as whole, since it is what a reader gets before the first write. The
// lengths of nthText() jump about: text 1 is 7920 times "b", text 7 only 5434 times "h". So a
// mixture of a new text and the rest of an older one shows different letters.
bool isWhole(const QString& text) { return text.isEmpty() || text.count(text[0]) == text.size(); }
constexpr int Writes = 5000;
}  // namespace

PEER(WritesTextsUntilItIsKilled) {
    SharedText text(peerArgument());
    for (int n = 0;; ++n) ASSERT_TRUE(text.write(nthText(n)));
}

TEST(SharedText, IsNeverReadByHalves) {
    const QString name = freshName();
    SharedText mine(name);
    std::thread writer([&] {
        SharedText same(name);
        // Alternates between two objects of the same name. One of them is also being read by the
        // main thread, so both kinds of sharing are tested at once.
        for (int n = 0; n < Writes; ++n) EXPECT_TRUE((n % 2 ? mine : same).write(nthText(n)));
    });
    for (int n = 0; n < Writes; ++n) ASSERT_TRUE(isWhole(readFrom(mine)));
    writer.join();
    EXPECT_EQ(readFrom(mine), nthText(Writes - 1));
    for (int round = 0; round < 5; ++round) {
        // Clears the text, so that whatever is read next in this round comes from the new peer.
        ASSERT_TRUE(mine.write({}));
        {
            // The peer writes without pause until the block ends, so it is likely to be killed in
            // the middle of a write. What it leaves must still be readable and whole.
            Peer peer("WritesTextsUntilItIsKilled", name);
            const QDeadlineTimer limit(60'000);
            while (readFrom(mine).isEmpty() && !limit.hasExpired()) std::this_thread::yield();
        }
        const QString last = readFrom(mine);
        EXPECT_TRUE(!last.isEmpty() && isWhole(last));
    }
}

TEST(SharedText, EndsWithTheLastOneWhoHasItOpen) {
    const QString name = freshName();
    {
        SharedText first(name);
        EXPECT_TRUE(first.write(QString::fromUtf8("Überfahrt")));
        // The temporary object opens and closes the same text while the first one is still there,
        // which must not end the text.
        EXPECT_EQ(readFrom(SharedText(name)), QString::fromUtf8("Überfahrt"));
        EXPECT_EQ(readFrom(SharedText(freshName())), "");
    }
    EXPECT_EQ(readFrom(SharedText(name)), "");
}

PEER(EndsWithTextsOpen) {
    // The objects are never deleted, so no destructor runs for them, and cleaning up is left to
    // the end of the process. Two of them share one text, because the second must not hinder this.
    static const auto *const one = new SharedText(peerArgument()), *const same = new SharedText(peerArgument());
    std::cout << (one->isValid() && same->isValid() ? "open" : "") << std::endl;
    // Keeps the process alive until the test closes its input, so that the test can look at the
    // files in between.
    std::cin.get();
}

TEST(SharedText, NothingLiesAroundWhenItsProcessHasEnded) {
    const QString name = QUuid::createUuid().toString(QUuid::WithoutBraces);
    const auto isThere = [&] {
        // Searches subfolders as well, and for a part of the name, because the files don't have to
        // carry just the name itself.
        return QDirIterator("/dev/shm", {'*' + name + '*'}, QDir::Files, QDirIterator::Subdirectories).hasNext();
    };
    Peer peer("EndsWithTextsOpen", name);
    ASSERT_TRUE(peer.waitForOutput("open"));
    EXPECT_TRUE(isThere());
    peer.closeInput();
    EXPECT_TRUE(peer.succeeds());
    EXPECT_FALSE(isThere());
}

TEST(SharedText, IsAnotherOneForAnotherConfigurationFolder) {
    const QString name = freshName();
    const QByteArray before = qgetenv("XDG_CONFIG_HOME");
    const QTemporaryDir other;
    // Stays open to the end of the test. Otherwise the text would be gone before the last line
    // reads it again.
    SharedText mine(name);
    ASSERT_TRUE(mine.write("mine"));
    qputenv("XDG_CONFIG_HOME", other.path().toUtf8());
    EXPECT_EQ(readFrom(SharedText(name)), "");
    qputenv("XDG_CONFIG_HOME", before);
    EXPECT_EQ(readFrom(SharedText(name)), "mine");
}

// Each user's shared texts lie in a folder of their own. If another user has created this folder first, the user's
// programs must still find each other's texts.
TEST(SharedText, TheFolderOfAnotherUserIsNotUsed) {
    const QByteArray before = qgetenv("XDG_CONFIG_HOME");
    const QTemporaryDir other;
    qputenv("XDG_CONFIG_HOME", other.path().toUtf8());
    const QString name = QUuid::createUuid().toString(QUuid::WithoutBraces);
    QString taken;
    {
        // Opened only to learn which folder is used.
        const SharedText text(name);
        QDirIterator found("/dev/shm", {'*' + name + '*'}, QDir::Files, QDirIterator::Subdirectories);
        ASSERT_TRUE(found.hasNext());
        taken = QFileInfo(found.next()).path();
    }
    // This also shows that the folder went away with its last text; if it were still there,
    // mkdir() would fail.
    ASSERT_TRUE(QDir().mkdir(taken));
    ASSERT_TRUE(
        // A folder that others may write to isn't used either.
        QFile::setPermissions(taken, QFile::Permissions(0x7777)));
    {
        SharedText mine(name);
        EXPECT_TRUE(mine.write("mine"));
        // A second object must arrive at the same substitute folder as the first, or it would read
        // an empty text.
        EXPECT_EQ(readFrom(SharedText(name)), "mine");
    }
    // Only an empty folder can be removed, so this proves that no text was left in it.
    EXPECT_TRUE(QDir().rmdir(taken));
    qputenv("XDG_CONFIG_HOME", before);
}
