/*
 * Checks how files and folders are kept from other users: which names and links are accepted,
 * which owners count as ours, and which access rights new files get. Each test works in a
 * temporary folder, sets up files, links or owners there and compares what the platform functions
 * return with the permissions and contents found on the disk. Tests that need files of another
 * user give them away with giveAway() or lchown(), which takes root, and are skipped otherwise.
 * The tests with access control lists are skipped where the disk refuses such a list.
 */
#include "platform/privacy.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <QDir>
#include <QElapsedTimer>
#include <QTemporaryDir>
#include <algorithm>
#include <atomic>
#include <cerrno>
#include <thread>

#include "platform/directory.h"
#include "platform/filebytes.h"
#include "platform/namelessfile.h"
#include "wholefiles.h"

namespace {
// Follows links, as stat() does. A missing file gives -1, which equals no real mode, so a test can
// also expect that there is no file.
int permissionsOf(const QString& path) {
    struct stat facts {};
    return stat(QFile::encodeName(path).constData(), &facts) == 0 ? int(facts.st_mode & 0777) : -1;
}
// Uses lchown() so that a link itself changes hands and not its target; the group stays as it is.
// A failed ASSERT leaves only this helper, and the calling test goes on.
void giveAway(const QString& path) {
    constexpr uid_t Somebody = 12345;
    ASSERT_EQ(lchown(QFile::encodeName(path).constData(), Somebody, gid_t(-1)), 0);
}
}  // namespace

// Another user may have put a link or a folder where we are about to write a file. Then our file gets another name.
TEST(Privacy, AFileOfOurOwnComesUnderANameThatNobodyElseHas) {
    QTemporaryDir dir;
    const QString wanted = dir.filePath("file"), other = dir.filePath("1.file"), victim = dir.filePath("victim");
    writeFile(victim, "precious");
    EXPECT_EQ(ownFileName(wanted), wanted);
    ASSERT_TRUE(QFile::link(victim, wanted));
    // The link occupies the wanted name, so the number goes in front of the file name and the
    // folder stays the same: "file" becomes "1.file".
    EXPECT_EQ(ownFileName(wanted), other);
    QFile file(wanted);
    // Opening must fail by itself, even if the caller hasn't asked for another name. Otherwise
    // writing would go through the link into the victim.
    EXPECT_FALSE(openDirectly(file));
    EXPECT_EQ(readFile(victim), "precious");
    ASSERT_TRUE(QFile::remove(wanted) && QDir().mkdir(wanted));
    EXPECT_EQ(ownFileName(wanted), other);
    ASSERT_TRUE(QDir().rmdir(wanted));

    file.setFileName(wanted);
    ASSERT_TRUE(openDirectly(file));
    // The new file starts as 0600 and gets wider rights only through makeUsual(). The victim was
    // created by a plain QFile, so its mode shows what is usual under the current umask.
    EXPECT_EQ(permissionsOf(wanted), 0600);
    makeUsual(file);
    EXPECT_EQ(permissionsOf(wanted), permissionsOf(victim));
    EXPECT_EQ(ownFileName(wanted), wanted) << "an earlier run's";
}

TEST(Privacy, FilesOfTheirFoldersOwnerAreAccepted) {
    if (geteuid() != 0) GTEST_SKIP() << "only root can give files away";
    QTemporaryDir dir;
    const QString folder = dir.filePath("folder"), file = folder + "/file", link = folder + "/link";
    writeFile(file, "");
    ASSERT_TRUE(QFile::link(file, link));
    // A missing file counts as nobody else's, so a name that is still free is accepted.
    EXPECT_FALSE(isOfAnotherUser(file) || isOfAnotherUser(link) || isOfAnotherUser(folder + "/missing"));
    giveAway(file);
    giveAway(link);
    EXPECT_TRUE(isOfAnotherUser(file) && isOfAnotherUser(link));
    EXPECT_EQ(ownFileName(file), folder + "/1.file");
    giveAway(folder);  // the owner of the files now owns the folder, too
    // Only the folder's owner has changed since the check above, and the answer is now the
    // opposite: a file counts as another user's only if its owner is neither this user nor the
    // owner of its folder.
    EXPECT_FALSE(isOfAnotherUser(file) || isOfAnotherUser(link));
}

TEST(Privacy, AFileOfItsFoldersOwnerIsNotTakenForOurs) {
    if (geteuid() != 0) GTEST_SKIP() << "only root can give files away";
    QTemporaryDir dir;
    const QString mine = dir.filePath("mine"), other = dir.filePath("other");
    writeFile(mine, "");
    writeFile(other, "");
    QFile own(mine);
    ASSERT_TRUE(own.open(QIODevice::ReadOnly));
    // A missing file has no owner that could differ, so the answer is true.
    EXPECT_TRUE(hasSameOwner(own, other) && hasSameOwner(own, dir.filePath("missing")));
    giveAway(other);
    giveAway(dir.path());
    // The other file now belongs to its folder's owner, which isOfAnotherUser() would accept. This
    // comparison is stricter: it takes the owner of the open file as the measure and ignores the
    // folder.
    EXPECT_FALSE(hasSameOwner(own, other));
    giveAway(mine);  // on a network disk our files may have another owner: then that user's files count as ours
    EXPECT_TRUE(hasSameOwner(own, other));
}

// In a folder that several users write to, another user may have put a link to a private file of ours. The library must
// not open the file through this link.
TEST(Privacy, NoLinkOfOthersLeadsOutOfItsFolderToAFileOfOurs) {
    if (geteuid() != 0) GTEST_SKIP() << "only root can give links away";
    constexpr uid_t Own = 0, Somebody = 12345, Nobody = 65534;
    QTemporaryDir dir;
    ASSERT_TRUE(QDir(dir.path()).mkpath("team/his") && QDir(dir.path()).mkpath("home"));
    for (const char* file : {"home/secret", "home/his", "team/new"}) writeFile(dir.filePath(file), "text");
    giveAway(dir.filePath("home/his"));
    giveAway(dir.filePath("team/his"));
    const struct {
        // The link is created with the target as its text, and then the file is opened by a path
        // that may lead through the link. For "team/c" the link is a folder on the way to
        // "secret", not the last part of the path.
        const char *link, *target, *file;
        uid_t owner;
        bool isOpened;
    } cases[] = {{"team/a", "home/secret", "team/a", Somebody, false},
                 {"team/his/b", "home/secret", "team/his/b", Somebody, false},
                 {"team/c", "home", "team/c/secret", Somebody, false},
                 {"team/d", "home", "team/d/his", Somebody, true},
                 {"team/latest", "team/new", "team/latest", Somebody, true},
                 {"team/e", "home/secret", "team/e", Own, true},
                 {"team/f", "home", "team/f/secret", Nobody, true}};
    for (const auto& [link, target, file, owner, isOpened] : cases) {
        const QString place = dir.filePath(link);
        ASSERT_TRUE(QFile::link(dir.filePath(target), place));
        ASSERT_EQ(lchown(QFile::encodeName(place).constData(), owner, gid_t(-1)), 0);
        const int opened = openByOwnLinks(dir.filePath(file), O_RDONLY);
        // Success is mapped to 0, so one comparison covers both outcomes. A refusal must be
        // EACCES; a missing file, for example, would give ENOENT and fail the test.
        EXPECT_EQ(opened >= 0 ? 0 : errno, isOpened ? 0 : EACCES) << file;
        if (opened >= 0) close(opened);
    }
}

TEST(Privacy, ExchangingAFolderForALinkGivesAccessToNoFileOfOurs) {
    if (geteuid() != 0) GTEST_SKIP() << "only root can give links away";
    QTemporaryDir dir;
    const QString shared = dir.filePath("team/shared"), link = dir.filePath("team/link"), home = dir.filePath("home");
    ASSERT_TRUE(QDir().mkpath(shared) && QDir().mkpath(home) && QFile::link(home, link));
    giveAway(link);
    writeFile(shared + "/f", "theirs");
    // Both texts have six bytes, so a read of six bytes could succeed in either folder and only
    // the content tells them apart. The additional file "private" does the same for listings: one
    // entry means the shared folder, two mean home.
    writeFile(home + "/f", "secret");
    writeFile(home + "/private", "");
    std::atomic<bool> isOver{false};
    // Swaps the two names again and again, so that "shared" is by turns the real folder and
    // Somebody's link to home. A check followed by a separate opening by name could then see two
    // different things.
    std::thread other([&, one = QFile::encodeName(shared), two = QFile::encodeName(link)] {
        while (!isOver) renameat2(AT_FDCWD, one.constData(), AT_FDCWD, two.constData(), RENAME_EXCHANGE);
    });
    int reads = 0, lists = 0;
    QElapsedTimer clock;
    // The loop uses EXPECT and ends at the first failure, because leaving the test here would
    // destroy a thread that hasn't been joined, and that terminates the program.
    for (clock.start(); clock.elapsed() < 300 && !HasFailure();) {
        QByteArray text(6, 0);
        std::vector<DirectoryEntry> entries;
        // A failed read is fine, since the name may be the link at this moment. Only a read that
        // succeeds with the wrong content is an error.
        if (readFile(shared + "/f", text.data(), text.size())) {
            EXPECT_EQ(text, "theirs");
            reads++;
        }
        if (listDirectory(shared, entries)) {
            EXPECT_EQ(entries.size(), 1u);
            lists++;
        }
    }
    isOver = true;
    other.join();
    // Without this, functions that refuse everything would pass.
    EXPECT_TRUE(reads > 0 && lists > 0);
}

TEST(Privacy, TheSystemsLinksLeadToFilesWithoutANameToo) {
    QTemporaryDir dir;
    writeFile(dir.filePath("f"), "text");
    QFile open(dir.filePath("f"));
    // The file now exists only through its open descriptor. Its entry in /proc/self/fd still opens
    // it, but the path that the entry shows leads nowhere, so the link must be followed by the
    // system and not by its text.
    ASSERT_TRUE(open.open(QIODevice::ReadOnly) && QFile::remove(open.fileName()));
    QByteArray text(4, 0);
    EXPECT_TRUE(readFile("/proc/self/fd/" + QString::number(open.handle()), text.data(), text.size()));
    EXPECT_EQ(text, "text");
}

TEST(Privacy, AFolderThatIsSharedSaysWhoMayUseItsFiles) {
    QTemporaryDir dir;
    struct Entry {
        quint16 kind, permissions;
        quint32 id;
    };
    constexpr quint32 Nobody = ~0u;
    const struct {
        // The attribute is set as raw bytes, so the layout must have no gaps: 4 bytes for the
        // version and 8 for each of the five entries, 44 in all.
        quint32 version;
        Entry entries[5];  // an ACL: the owner, their group, another group, the mask, others
    } shared{2, {{1, 7, Nobody}, {4, 7, Nobody}, {8, 7, 100}, {16, 7, Nobody}, {32, 0, Nobody}}};
    if (setxattr(QFile::encodeName(dir.path()).constData(), "system.posix_acl_default", &shared, sizeof(shared), 0) !=
        0)
        GTEST_SKIP() << "this disk knows no such lists";
    QFile file(dir.filePath("file"));
    ASSERT_TRUE(openDirectly(file));
    makeUsual(file);
    // New files inherit the folder's list. With a list, the group digit shows the mask, so it is 6
    // here, and others get 0 as their entry says.
    EXPECT_EQ(permissionsOf(file.fileName()), 0660);
    // Hidden files are counted too, so that a helper file left behind by makeUsual() would be
    // noticed.
    EXPECT_EQ(QDir(dir.path()).entryList(QDir::Files | QDir::Hidden).size(), 1);
    NamelessFile nameless(dir.path());
    // Where a nameless file can't be given a name, "other" must not exist, and permissionsOf()
    // returns -1.
    const bool isNamed = nameless.takeName(dir.filePath("other"));
    EXPECT_EQ(permissionsOf(dir.filePath("other")), isNamed ? 0660 : -1);
}

TEST(Privacy, WhatReplacesAFileGetsItsAccessRights) {
    constexpr char List[] = "system.posix_acl_access";
    // The same layout as above in 32-bit words: after the version, each entry is a word with the
    // permissions in the upper half and the kind in the lower, then a word with the id. This
    // matches the byte order of little-endian machines.
    constexpr quint32 WithOneMore[]{2, 6 << 16 | 1, ~0u, 4 << 16 | 2, 100, 4, ~0u, 4 << 16 | 16, ~0u, 32, ~0u};
    QTemporaryDir dir;
    const QString old = dir.filePath("old");
    const QByteArray oldName = QFile::encodeName(old);
    writeFile(old, "");
    if (setxattr(oldName.constData(), List, WithOneMore, sizeof(WithOneMore), 0) != 0)
        GTEST_SKIP() << "this disk knows no such lists";
    QFile file(dir.filePath("file"));
    ASSERT_TRUE(openDirectly(file));
    makeLike(file, old);
    // Has more room than the 11 words expected, so that a longer list shows up as a wrong length.
    quint32 list[20]{};
    ASSERT_EQ(fgetxattr(file.handle(), List, list, sizeof(list)), ssize_t(sizeof(WithOneMore)));
    EXPECT_TRUE(std::equal(std::begin(WithOneMore), std::end(WithOneMore), list));

    ASSERT_EQ(removexattr(oldName.constData(), List), 0);
    // Only root may choose any group; other users can rely on their own.
    const gid_t group = geteuid() == 0 ? 100 : getegid();
    ASSERT_EQ(chown(oldName.constData(), uid_t(-1), group), 0);
    // The file still carries the list from the first call. Now the old file has none, so
    // makeLike() must remove it as well as copy the mode and the group.
    makeLike(file, old);
    EXPECT_LT(fgetxattr(file.handle(), List, list, sizeof(list)), 0);
    EXPECT_EQ(permissionsOf(file.fileName()), permissionsOf(old));
    EXPECT_EQ(QFileInfo(file).groupId(), group);
}

TEST(Privacy, FoldersAreMadeForThisUserAlone) {
    QTemporaryDir dir;
    // Qt writes permissions as hexadecimal digits for owner, current user, group and others, so
    // 0x7755 is mode 0755.
    ASSERT_TRUE(QFile::setPermissions(dir.path(), QFile::Permissions(0x7755)));
    EXPECT_TRUE(makePrivateFolder(dir.filePath("a/b/c/")));
    for (const char* made : {"a", "a/b", "a/b/c"}) EXPECT_EQ(permissionsOf(dir.filePath(made)), 0700) << made;
    // makeMissingFolder() leaves a folder that exists as it is, while makePrivateFolder() also
    // narrows an existing one.
    EXPECT_TRUE(makeMissingFolder(dir.path()));
    EXPECT_EQ(permissionsOf(dir.path()), 0755);
    EXPECT_TRUE(makePrivateFolder(dir.path()));
    EXPECT_EQ(permissionsOf(dir.path()), 0700);
    writeFile(dir.filePath("file"), "");
    EXPECT_FALSE(makePrivateFolder(dir.filePath("file")) || makePrivateFolder(dir.filePath("file/a")));
}

TEST(Privacy, ANumberedFolderStaysInUseWhenItsFirstNameIsFree) {
    QTemporaryDir dir;
    const QByteArray wanted = QFile::encodeName(dir.filePath("folder"));
    ASSERT_TRUE(QDir().mkdir(wanted) && QFile::setPermissions(wanted, QFile::Permissions(0x7755)));
    // The wanted folder exists with mode 0755, open to other users, so the numbered one is made
    // instead.
    EXPECT_EQ(makeOwnFolder(wanted), wanted + "-1");
    ASSERT_TRUE(QDir().rmdir(wanted));
    // An existing numbered folder goes before the freed first name. Only when both are gone is the
    // first name used again.
    EXPECT_EQ(makeOwnFolder(wanted), wanted + "-1");
    ASSERT_TRUE(QDir().rmdir(wanted + "-1"));
    EXPECT_EQ(makeOwnFolder(wanted), wanted);
}
