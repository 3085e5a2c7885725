/*
 * Checks the rules that decide whether two things count as the same: a name at the service and the
 * requested one, an upload and its request, a local file and what a task left there, a folder and
 * the one now at its path. The stamp rules work in two steps: noteStamp(), noteTarget() or
 * noteFolder() first writes into the task's text, and a question such as isStampOf() or
 * mayReplace() later compares that text with the present state. Whether a disk or a memory card is
 * present is shared state, so isCard or a living MemoryCard must be set up before the question is
 * asked.
 */
#include "cache/sameness.h"

#include <gtest/gtest.h>

#include <QTemporaryDir>
#include <filesystem>

#include "base/files/filedigest.h"
#include "base/records/cloudfolder.h"
#include "cache/taskstatus.h"
#include "cache/uploadrecord.h"
#include "tests/base/testkit.h"
#include "tests/platform/memorycard.h"
#include "tests/platform/wholefiles.h"

namespace {

TEST(Sameness, TheServicePutsOneNumberBeforeAnExtensionOrAtTheEnd) {
    // At most one number may be taken away: "a(1)(12).txt" answers a request for "a(1).txt", but
    // "a(1)(2).txt" doesn't answer one for "a.txt". The number may stand before either dot of
    // "a.tar.gz". The order of the two names matters, too: "a.txt" is no numbered form of
    // "a(1).txt".
    const struct {
        const char *found, *asked;
        bool isSame;
    } cases[] = {
        {"a.txt", "a.txt", true},           {"a(1).txt", "a.txt", true},
        {"a(1)(12).txt", "a(1).txt", true}, {"a.tar(3).gz", "a.tar.gz", true},
        {"a(3).tar.gz", "a.tar.gz", true},  {"Trips(2)", "Trips", true},
        {"(1).env", ".env", true},          {"Budget (2025).txt", "Budget (2024).txt", false},
        {"a(2).txt", "a(1).txt", false},    {"a.txt", "a(1).txt", false},
        {"a(1)b.txt", "ab.txt", false},     {"a().txt", "a.txt", false},
        {"a(x).txt", "a.txt", false},       {"a(1)(2).txt", "a.txt", false},
    };
    for (const auto& each : cases)
        EXPECT_EQ(same::isNameOrNumbered(each.found, each.asked), each.isSame) << each.found << " for " << each.asked;
}

TEST(Sameness, OnlyWhatCameIntoBeingAfterTheRequestIsItsOutcome) {
    constexpr qint64 Asked = 1'800'000'000, Hour = 3600;
    const auto at = [](qint64 seconds) { return QDateTime::fromSecsSinceEpoch(seconds, Qt::UTC); };
    CloudFile found;
    found.setname("notes(1).txt");
    // The request below has this hash in small letters, so the comparison must ignore the case.
    found.setHASH("AB");
    const same::Request request{"notes.txt", "ab", Asked};
    EXPECT_FALSE(same::isOutcome(found, request)) << "nobody knows how old it is";
    // The second of the request itself still counts, the one before it doesn't. A minute later is
    // soon enough, a whole hour is too late. The limit must therefore lie above 60 and at most at
    // 3600 seconds.
    for (const auto& [made, isOurs] :
         {std::pair(Asked - 1, false), {Asked, true}, {Asked + 60, true}, {Asked + Hour, false}}) {
        found.setcreateTime(at(made));
        EXPECT_EQ(same::isOutcome(found, request), isOurs) << made - Asked;
    }
    // After the loop, the creation time is still an hour too late, which alone gave "false". The
    // upload time now decides instead, so it must take precedence wherever both are set.
    found.setuploadTime(at(Asked));
    EXPECT_TRUE(same::isOutcome(found, request)) << "the other is the time of a picture";
    EXPECT_FALSE(same::isOutcome(found, {"notes.txt", {}, Asked})) << "a file for a folder";
    // A request without a time can't claim anything, though name and hash fit.
    EXPECT_FALSE(same::isOutcome(found, {"notes.txt", "ab", 0}));
    // The deadline must agree with the time window above. If a request expired earlier, an outcome
    // that still counts would find nobody waiting for it.
    EXPECT_FALSE(same::isExpired(Asked, Asked + 60));
    EXPECT_TRUE(same::isExpired(Asked, Asked + Hour));
}

TEST(Sameness, ALocalCopyIsJudgedByWhatItsTaskHasBrought) {
    // The two stamps differ in one value only, which is enough to make the local file an edited
    // one.
    const FileStamp stamp{1, 2, 3, 4}, saved{1, 2, 3, 5};
    CloudFile arrived;
    arrived.setsid("f");
    arrived.setMD5("ab");
    arrived.status = STATUS_DOWN_FINISH;
    same::noteStamp(arrived, stamp);
    // The copy takes over the id, the MD5 and the noted stamp, so each check below differs from
    // the first in just what is changed before it.
    CloudFile asked(arrived);
    EXPECT_EQ(same::localCopy(&arrived, asked, stamp), same::LocalCopy::Asked);
    EXPECT_EQ(same::localCopy(&arrived, asked, saved), same::LocalCopy::Edited);
    // Now the file at the service has other content than the one that arrived, while the local
    // file is still as the download left it. That makes it outdated, not edited.
    asked.setMD5("cd");
    EXPECT_EQ(same::localCopy(&arrived, asked, stamp), same::LocalCopy::Outdated);
    asked.businessType = 1;
    EXPECT_EQ(same::localCopy(&arrived, asked, stamp), same::LocalCopy::Unknown) << "the same id in another space";
    EXPECT_EQ(same::localCopy(nullptr, asked, stamp), same::LocalCopy::Unknown);
}

TEST(Sameness, ALinkGivesAFolderAnotherPathButMakesNoFileOfTwo) {
    const QTemporaryDir dir;
    // Both "link/trip" and "disk/trip" lead to one folder after this. A plain comparison of texts
    // would take them for two.
    ASSERT_TRUE(QDir(dir.path()).mkpath("disk/trip") && QFile::link(dir.filePath("disk"), dir.filePath("link")));
    writeFile(dir.filePath("disk/f"), "");
    for (const char* name : {"disk/one", "disk/two"})
        ASSERT_TRUE(QFile::link(dir.filePath("disk/f"), dir.filePath(name)));
    // The answer is the asked path in the spelling that is already on its way. For "link/trip" and
    // "disk/trip/below/f" it is "disk/trip", since just the leading part is the same folder.
    // "disk/one" and "disk/two" are links to one file, but each keeps its own path, because only
    // links among the folders are followed. Paths that don't exist stay as they were asked.
    const struct {
        const char *asked, *onItsWay, *known;
    } cases[] = {{"link/trip", "disk/trip", "disk/trip"},
                 {"link/trip", "disk/trip/below/f", "disk/trip"},
                 {"disk/f", "link/f", "link/f"},
                 {"disk/one", "disk/two", "disk/one"},
                 {"gone/f", "lost/f", "gone/f"}};
    for (const auto& [asked, onItsWay, known] : cases)
        EXPECT_EQ(same::knownPaths({dir.filePath(asked)}, {dir.filePath(onItsWay)}),
                  QVector<QString>{dir.filePath(known)})
            << asked;
    // If both spellings are already on their way, an exact match wins. The result has as many
    // paths as were asked for, in the same order.
    const QVector<QString> both{dir.filePath("link/f"), dir.filePath("disk/f")};
    EXPECT_EQ(same::knownPaths(both, both), both);
}

TEST(Sameness, WhatIsOverOrStoppedIsNoLongerRequested) {
    CloudFile known;
    known.operType = OperUpload;
    known.setlocalPath("/home/a.txt");
    known.setpsid("top");
    // A paused task still counts as requested, so the same request would not need a second task.
    // Once it is stopped, it no longer stands in the way of a new one.
    known.status = STATUS_UP_PAUSE;
    CloudFile asked(known);
    EXPECT_TRUE(same::isAskedFor(known, asked));
    known.status = STATUS_UP_STOP;
    EXPECT_FALSE(same::isAskedFor(known, asked));
    // The task waits again, so the different root id alone must make the answer "false".
    known.status = STATUS_UP_WAIT;
    asked.setbusinessRootSid("another family");
    EXPECT_FALSE(same::isAskedFor(known, asked));
}

// A download may replace a local file if the user has chosen that, or if the local file comes from an earlier download
// of the same file. In both cases nobody may have changed the local file since.
TEST(Sameness, OnlyWhatIsOursAndAsWeLeftItIsReplaced) {
    const FileStamp there{1, 20, 300, 4000, 5000};
    const QString wanted = "/down/f.txt", numbered = "/down/f (1).txt";
    CloudFile asked;
    asked.setsid("f");
    asked.setlocalPath("/down/f.CloudDownload");
    // This notes the file that the download is going to replace. The copy made on the next line
    // inherits the note, and thus stands for an earlier download whose result lies at the numbered
    // path.
    same::noteTarget(asked, there);
    const auto former = QSharedPointer<CloudFile>::create(asked);
    former->setlocalPath(numbered);
    former->status = STATUS_DOWN_FINISH;
    const auto now = [&there](std::function<void(FileStamp&)> change) {
        FileStamp stamp = there;
        change(stamp);
        return stamp;
    };
    const struct {
        const char* what;
        FileStamp now;
        bool isStick, goesAsWanted, goesAsFormer;
    } cases[] = {
        {"as it was", there, false, true, true},
        {"saved", now([](FileStamp& stamp) { stamp.modifiedNs++; }), false, false, false},
        {"another file of its size and date", now([](FileStamp& stamp) { stamp.fileId++; }), false, false, false},
        {"an encrypted container keeps them", now([](FileStamp& stamp) { stamp.changedNs++; }), false, false, false},
        {"a stick that was out numbers its files anew", now([](FileStamp& stamp) { stamp.fileId++; }), true, true,
         true},
        {"saved on a stick", now([](FileStamp& stamp) { stamp.size++; }), true, false, false},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.what);
        // The flag is global and must be set before the questions below. It decides whether
        // another file id means another file, as on a disk, or is ignored, as on a stick.
        isCard = test.isStick;
        EXPECT_EQ(same::mayReplace(asked, wanted, true, test.now, {}), test.goesAsWanted);
        // Here the record itself is the finished download, and no list of earlier ones is given.
        // On a stick this isn't enough, even if the stamp fits in all values.
        EXPECT_EQ(same::mayReplace(CloudFile(*former), numbered, false, test.now, {}), test.goesAsFormer && !isCard)
            << "there it may be one that somebody has kept";
        // This task has no stamp of its own. It gets the right to replace from the earlier
        // download in the list, which needs the same id "f" and the same path. The two checks that
        // follow break one of these conditions each.
        CloudFile next;
        next.setsid("f");
        EXPECT_EQ(same::mayReplace(next, numbered, false, test.now, {former}), test.goesAsFormer);
        EXPECT_FALSE(same::mayReplace(next, wanted, true, test.now, {former})) << "that came elsewhere";
        next.setsid("g");
        EXPECT_FALSE(same::mayReplace(next, numbered, false, test.now, {former}));
    }
    // The last round has left the flag set, and it would also outlive this test. The check below
    // is meant for a disk.
    isCard = false;
    asked.setlocalStamp("20 300 4000");  // stored by an older version, without changedNs
    // Three values are enough for the wanted name. For a numbered one they aren't, as the row "2
    // 30 400" of ReadsAndWritesStoredStamps shows.
    EXPECT_TRUE(same::mayReplace(asked, wanted, true, there, {}));
}

// A backup program has linked or restored the file, or somebody has changed its permissions. Then its stamp has
// changed, but its content hasn't.
TEST(Sameness, WhatIsOnlyTouchedOrCopiedIsKnownByItsContent) {
    const QTemporaryDir dir;
    CloudFile task;
    task.setlocalPath(dir.filePath("f"));
    task.setHASH(QCryptographicHash::hash("text", QCryptographicHash::Sha256).toHex());
    writeFile(task.getlocalPath(), "text");
    const FileStamp now = fileStamp(task.getlocalPath());
    FileStamp copied = now, before = now;
    // A smaller file id stands for a copy, a smaller changedNs for a mere touch. Size and
    // modification time stay equal, because otherwise the content wouldn't be worth reading.
    copied.fileId--;
    before.changedNs--;
    for (const FileStamp& noted : {copied, before}) {
        same::noteStamp(task, noted);
        EXPECT_FALSE(same::isStampOf(task, now));
        EXPECT_TRUE(same::isUnwritten(task, now));
    }
    // The callback asks whether to break off. The noted stamp still differs at this point, so only
    // reading could prove the file unwritten. A reading that is broken off proves nothing and
    // counts as "no".
    EXPECT_FALSE(same::isUnwritten(task, now, [] { return true; })) << "reading a film takes minutes";
    // This is a hash of the right length that doesn't fit the content. An empty one, as below,
    // must not pass as a match either.
    task.setHASH(QString(64, 'a'));
    EXPECT_FALSE(same::isUnwritten(task, now));
    task.setHASH({});
    EXPECT_FALSE(same::isUnwritten(task, now)) << "nobody knows";
}

// On FAT and exFAT, only the content tells whether an encrypted container has changed since its stick was taken out. But
// the pictures of a whole memory card aren't read again. NTFS keeps the time of the last change.
TEST(Sameness, OnASticksReturnOnlyWhatMayBeAContainerIsRead) {
    // After the return of a stick, both the file id and changedNs differ from the noted ones.
    // After writing, changedNs alone differs. Size and modification time are the same in all
    // three, as an encrypted container may keep them.
    const FileStamp noted{1, 20, 300, 4000, 5000}, isBack{1, 21, 300, 4000, 4000}, written{1, 20, 300, 4000, 6000};
    const struct {
        const char* name;
        long system;
        FileStamp now;
        bool isSame;
    } cases[] = {
        {"volume.hc", EXFAT_SUPER_MAGIC, noted, true},     {"volume.hc", EXFAT_SUPER_MAGIC, written, false},
        {"volume.hc", EXFAT_SUPER_MAGIC, isBack, false},   {"volume", MSDOS_SUPER_MAGIC, isBack, false},
        {"DSC_0001.JPG", MSDOS_SUPER_MAGIC, isBack, true}, {"DSC_0001.NEF", EXFAT_SUPER_MAGIC, isBack, true},
        {"00001.MTS", EXFAT_SUPER_MAGIC, isBack, true},    {"song.mp3", EXFAT_SUPER_MAGIC, isBack, true},
        {"volume.hc", FUSE_SUPER_MAGIC, noted, true},      {"volume.hc", FUSE_SUPER_MAGIC, written, false},
    };
    for (const auto& [name, system, now, isSame] : cases) {
        // The card must exist before the questions, which ask for the file system at the path.
        // Each round makes its own, since the file system changes from case to case.
        const MemoryCard card("7F36-734E", system);
        CloudFile task;
        task.operType = OperUpload;
        task.setlocalPath(QString("/stick/") + name);
        same::noteStamp(task, noted);
        EXPECT_EQ(same::isStampOf(task, now), isSame) << name << " on " << std::hex << system;
        // This holds in each case, also where the stamp is refused: equal size and modification
        // time leave it open whether the content is the same, so reading it can still settle the
        // matter.
        EXPECT_TRUE(same::mayBeUnwritten(task, now));
    }
}

// Stored rows have these texts, also from older versions. The file is compared on the computer's disk; its folder is
// then noted as on a memory card.
TEST(Sameness, ReadsAndWritesStoredStamps) {
    // The order matters, because the checks compare with >=. Each level includes those before it:
    // Alike may have the same content, Likely passes as the same stamp, and Certain allows a
    // download to replace the file under a numbered name.
    enum Fit { None, Alike, Likely, Certain };
    // Written as text, this becomes "2 30 400 5000": the first value is left out. A text without
    // the last value, or with 0 in its place, can't be compared in it and is at most Likely.
    const FileStamp now{1, 2, 30, 400, 5000};
    const struct {
        const char* text;
        Fit fit;
        const char* folder;  // what the text of a file's task tells of its folder
        const char* onCard;  // the text after noteFolder()
    } cases[] = {
        {"", None, "", ""},
        {"2 30 400", Likely, "", "2 30 400 0 card:AB"},
        {"2 30 400 5000", Certain, "", "2 30 400 5000 card:AB"},
        {"2 30 400 5000 600", Certain, "600", "2 30 400 5000 card:AB"},
        {"2 30 400 5000 card:CD", Certain, "card:CD", "2 30 400 5000 card:AB"},
        {"2 30 400 0 600", Likely, "600", "2 30 400 0 card:AB"},
        {"2 30 400 5001", Alike, "", "2 30 400 5001 card:AB"},
        {"3 30 400 5000 600", Alike, "600", "3 30 400 5000 card:AB"},
        {"2 31 400 5000 600", None, "600", "2 31 400 5000 card:AB"},
        {"2 30 401 5000 600", None, "600", "2 30 401 5000 card:AB"},
        // no file's stamp: a download that replaces nothing, a folder that the classic tree lists as a failed file
        {"-", None, "", "- 0 0 0 card:AB"},
        {"card:CD", None, "", "card:CD 0 0 0 card:AB"},
        // damaged
        {"2 30", None, "", "2 30 0 0 card:AB"},
        {"2 30 400 ", Alike, "", "2 30 400 0 card:AB"},
        {"2 030 400 5000", None, "", "2 030 400 5000 card:AB"},
        {"x 30 400 y 600 7", Alike, "600", "x 30 400 y card:AB"},
    };
    const QTemporaryDir dir;
    for (const auto& [text, fit, folder, onCard] : cases) {
        SCOPED_TRACE(text);
        CloudFile file;
        file.setlocalPath(dir.filePath("f"));
        file.setlocalStamp(text);
        EXPECT_EQ(same::mayBeUnwritten(file, now), fit >= Alike);
        EXPECT_EQ(same::isStampOf(file, now), fit >= Likely);
        EXPECT_EQ(same::mayReplace(file, dir.filePath("f (1)"), false, now, {}), fit == Certain);
        CloudFolder above;
        // The record of the folder itself holds just the folder's part of the text, without a
        // file's stamp before it. Both forms must give the same answers.
        above.setlocalPath(dir.path());
        above.setlocalStamp(folder);
        for (const CloudFileBase* const task : QVector<const CloudFileBase*>{&file, &above}) {
            EXPECT_EQ(same::isFolderNoted(*task), *folder != 0);
            EXPECT_EQ(same::isFolderKnown(*task), *folder == '6');
        }
        EXPECT_FALSE(same::isOtherFolder(file, above));
        // A new stamp replaces the first four values and keeps the folder's part: "2 30 400 5000
        // 600" becomes "3 31 401 5001 600". An empty stamp clears the whole text. This is done to
        // a copy, as the checks below need the first text.
        CloudFile changed(file);
        same::noteStamp(changed, {1, 3, 31, 401, 5001});
        EXPECT_EQ(changed.getlocalStamp(), (QString("3 31 401 5001 ") + folder).trimmed());
        same::noteStamp(changed, {});
        EXPECT_EQ(changed.getlocalStamp(), "");
        // The card appears only now. If it were declared at the top of the loop, the checks above
        // would run as on a memory card.
        const MemoryCard card("AB");
        // The folder's part must stay the fifth value, so missing ones before it are filled with
        // 0: "2 30 400" becomes "2 30 400 0 card:AB".
        same::noteFolder(file);
        EXPECT_EQ(file.getlocalStamp(), onCard);
        same::noteFolder(above);
        EXPECT_EQ(above.getlocalStamp(), "card:AB");
    }
    CloudFile download;
    same::noteTarget(download, now);
    EXPECT_EQ(download.getlocalStamp(), "2 30 400 5000");
    // A dash says that there was no file to replace. An empty text would say that nothing has been
    // noted.
    same::noteTarget(download, {});
    EXPECT_EQ(download.getlocalStamp(), "-");
}

// A folder's creation time tells whether its path leads to another folder now. On a memory card, this time can change
// with each mount, so the card's id tells it, if the system knows the id.
TEST(Sameness, AFolderIsAnotherOneWhereItsDiskTellsThatForSure) {
    const struct {
        const char *name, *id, *idNow;  // the ids; empty: the system doesn't know them
        bool isCard, isKnown, isOther, isSame;
    } cases[] = {
        {"disk", "", "", false, true, true, false},
        {"card without an id", "", "", true, false, false, false},
        {"card, and then another one", "7F36-734E", "0A11-22BB", true, false, true, false},
        {"card that was emptied and filled again", "7F36-734E", "7F36-734E", true, false, false, true},
        {"card whose id isn't told any more", "7F36-734E", "", true, false, false, false},
    };
    QTemporaryDir dir;
    const MemoryCard reader("");
    const auto asked = [&](const QString& name) {
        const CloudFileBasePtr task = newUpload(QFileInfo(dir.filePath(name)), 1);
        task->operType = OperUpload;
        return task;
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.name);
        isCard = test.isCard;
        reader.exchange(test.id);
        const QString card = test.name, picture = card + "/1.jpg";
        ASSERT_TRUE(QDir(dir.path()).mkdir(card));
        writeFile(dir.filePath(picture), "first");
        // Both tasks note their folder now, before it is replaced. Later calls of asked() note the
        // new one.
        const CloudFileBasePtr folder = asked(card), file = asked(picture);
        EXPECT_TRUE(same::isAskedFor(*folder, *asked(card)));
        // The first folder is renamed, not deleted. So it exists beside its successor, and its
        // picture can still lend its date further down.
        ASSERT_TRUE(QDir(dir.path()).rename(card, "first " + card));
        ASSERT_TRUE(QDir(dir.path()).mkdir(card));
        writeFile(dir.filePath(picture), "other");
        reader.exchange(test.idNow);
        for (const CloudFileBasePtr& known : {folder, file}) {
            EXPECT_EQ(same::isFolderKnown(*known), test.isKnown);
            // The two answers aren't opposites. For a card without an id both are "false": nobody
            // can tell.
            EXPECT_EQ(same::hasOtherFolder(*known), test.isOther);
            EXPECT_EQ(same::hasSameFolder(*known), test.isSame);
        }
        // Doubt counts in favour of the known task. A new request is told apart from it only if
        // the folder is surely another one.
        EXPECT_EQ(same::isAskedFor(*folder, *asked(card)), !test.isOther);
        EXPECT_EQ(same::isAskedFor(*file, *asked(picture)), !test.isOther);
        const auto isOther = [&] {
            return same::isOfOtherFolder(*file.staticCast<CloudFile>(), fileStamp(dir.filePath(picture)));
        };
        EXPECT_EQ(isOther(), test.isOther);
        const auto date = [&](const QString& path) { return std::filesystem::path(dir.filePath(path).toStdString()); };
        // "first" and "other" both have five bytes. With the same date as well, the new picture
        // looks like a copy of the first, and then even another folder doesn't make it a different
        // file.
        last_write_time(date(picture), last_write_time(date("first " + picture)));
        EXPECT_FALSE(isOther()) << "a copy, as on a new disk";
        if (!*test.id || *test.idNow) continue;
        // The system doesn't know the card's id at this moment. Noting the folder again must not
        // wipe out the id noted before, or the card wouldn't be recognized when it is back.
        same::noteFolder(*file);
        reader.exchange(test.id);
        EXPECT_TRUE(same::hasSameFolder(*file)) << "the card was out for a moment";
    }
}

}  // namespace
