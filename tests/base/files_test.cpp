/*
 * Covers the helpers between cloud names, local files and texts: names that a local folder
 * accepts, free names, sizes and times of files, permissions, disks and conversions of dates. Most
 * tests work on real files in a temporary folder, because the file system has the last word on
 * names and times. Some tests change TZ or LC_ALL for the whole process and put the old value back
 * at the end. Those that depend on a fresh start of the library run their check in a process of
 * its own.
 */
#include <gtest/gtest.h>
#include <malloc.h>

#include <QCalendar>
#include <QDir>
#include <QLocale>
#include <QSet>
#include <QTemporaryDir>
#include <limits>

#include "base/files/cxfileinfo.h"
#include "base/files/disks.h"
#include "base/files/freelocalname.h"
#include "base/records/cloudfilebase.h"
#include "base/regutil.h"
#include "base/text/convert.h"
#include "platform/systemerror.h"

namespace {
// Takes the length from the literal, so the text isn't cut at the zero character in "nul\0.txt".
QString operator""_q(const char* text, std::size_t size) { return QString::fromUtf8(text, int(size)); }
void touch(const QString& path) {
    QFile file(path);
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
}
}  // namespace

TEST(SafeLocalName, TurnsAnyNameIntoOnePathComponent) {
    // Only what a Linux folder can't hold is changed: a slash, a zero character, an empty name,
    // "." and "..". They get lookalike characters, or "_" for the empty name. Backslash, colon,
    // line breaks and a final dot or space are legal here and stay.
    const struct {
        QString from, to;
    } cases[] = {
        {"report (1).tar.gz"_q, "report (1).tar.gz"_q},
        {".hidden"_q, ".hidden"_q},
        {"ä 文件 😀.txt"_q, "ä 文件 😀.txt"_q},
        {"100%_~#&'=+.txt"_q, "100%_~#&'=+.txt"_q},
        {""_q, "_"_q},
        {"."_q, "．"_q},
        {".."_q, ".．"_q},
        {"../../etc/passwd"_q, "..／..／etc／passwd"_q},
        {"nul\0.txt"_q, "nul␀.txt"_q},
        {"aux.c"_q, "aux.c"_q},
        {"v1."_q, "v1."_q},
        {"note "_q, "note "_q},
        {"a\\b:c*d?\"<>|\r\n"_q, "a\\b:c*d?\"<>|\r\n"_q},
    };
    QTemporaryDir dir;
    for (const auto& [from, to] : cases) {
        EXPECT_EQ(safeLocalName(from), to) << from.toStdString();
        EXPECT_EQ(safeLocalName(to), to) << "a safe name stays as it is";
        touch(dir.filePath(safeLocalName(from)));
        // Hidden is needed because entryList() otherwise leaves out names that begin with a dot,
        // such as ".hidden".
        EXPECT_TRUE(QDir(dir.path()).entryList(QDir::Files | QDir::Hidden).contains(to)) << to.toStdString();
    }
}

TEST(SafeLocalName, HalfAPairTakesNoNeighbourAlong) {
    // 0xd83d is the first half of a surrogate pair without its second. It must be replaced alone;
    // a converter that takes the next character for the other half would swallow the dot.
    const QString name = "holiday " + QString(QChar(0xd83d)) + ".jpg";
    EXPECT_EQ(safeLocalName(name), "holiday " + QString(QChar::ReplacementCharacter) + ".jpg");
}

TEST(SafeLocalName, ShortensLongNamesAndKeepsThemApart) {
    QSet<QString> names;
    for (const QString& end : {"a.jpeg"_q, "b.jpeg"_q, "a"_q, ".a suffix that is none"_q, "😀"_q, "x😀"_q}) {
        // 5000 characters of 3 bytes make 15000 bytes of UTF-8, while a name may have 255. The
        // endings lie far behind the cut, so cutting alone would make some of these names equal.
        const QString safe = safeLocalName("文"_q.repeated(5000) + end);
        EXPECT_LE(safe.toUtf8().size(), 255);
        EXPECT_GT(safe.toUtf8().size(), 240);
        // A character cut in the middle of its bytes would not survive the way to QString and
        // back.
        EXPECT_EQ(safe.toUtf8(), QString::fromUtf8(safe.toUtf8()).toUtf8());
        EXPECT_EQ(safe.endsWith(".jpeg"), end.endsWith(".jpeg"));
        EXPECT_EQ(safeLocalName(safe), safe);
        names.insert(safe);
    }
    EXPECT_EQ(names.size(), 6);
    // 251 + 4 bytes are exactly 255, the longest name that needs no change.
    const QString longest = QString(251, 'a') + ".txt";
    EXPECT_EQ(safeLocalName(longest), longest);
}

TEST(TakenNames, GetANumberBeforeTheExtensionAndFoldersHaveNone) {
    // Only the last extension counts, so "a.tar.gz" gets its number before ".gz". The dot at the
    // start of ".env" begins no extension. Folders get the number at the very end.
    const struct {
        QString wanted, file, folder;
    } cases[] = {
        {"a.txt"_q, "a (2).txt"_q, "a.txt (2)"_q},
        {"a.tar.gz"_q, "a.tar (2).gz"_q, "a.tar.gz (2)"_q},
        {"a"_q, "a (2)"_q, "a (2)"_q},
        {".env"_q, ".env (2)"_q, ".env (2)"_q},
        {"a/b"_q, "a/b (2)"_q, "a/b (2)"_q},
    };
    for (const auto& [wanted, file, folder] : cases) {
        int asked = 0;
        // Two questions are answered with taken and the third with free, which leads to the number
        // 2. A name with a slash would count as free at once, so "a/b" only gets its number if the
        // local form of the name is asked about, while the result keeps the slash.
        const auto isTaken = [&asked](const QString& local) { return !local.contains('/') && ++asked % 3 != 0; };
        EXPECT_EQ(freeLocalName(wanted, NodeFile, isTaken), file);
        EXPECT_EQ(freeLocalName(wanted, NodeFolder, isTaken), folder);
    }
}

TEST(Files, AFailedOpenLeavesItsReason) {
    QTemporaryDir dir;
    QFile file;
    EXPECT_FALSE(CXFileInfo::CXOpenFile(file, dir.filePath("missing/a"), QIODevice::WriteOnly));
    // The reason is read directly after the failed open, before another system call can replace
    // it.
    EXPECT_EQ(lastSystemError(), ENOENT);
    EXPECT_TRUE(CXFileInfo::CXOpenFile(file, dir.filePath("a"), QIODevice::WriteOnly));
    file.write("four");
    file.close();
    EXPECT_EQ(getFileSize(dir.filePath("a")), 4);
    // -1 means that there is no size to tell, for a missing path as well as for a folder.
    EXPECT_EQ(getFileSize(dir.filePath("missing")), -1);
    EXPECT_EQ(getFileSize(dir.path()), -1);
}

TEST(Files, AnyTimeIsATime) {
    QTemporaryDir dir;
    QFile file(dir.filePath("a"));
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    // In seconds since 1970, the first year is negative, the second is exactly 0 and the last is
    // too large for 32 bits. None of them may be mistaken for a missing time.
    for (const int year : {1950, 1970, 2024, 2300}) {
        const QDateTime time(QDate(year, 1, 1), {0, 0}, Qt::UTC);
        ASSERT_TRUE(file.setFileTime(time, QFileDevice::FileModificationTime));
        // Not every local disk can store 1950 or 2300, so QFileInfo tells which time was stored. But it takes the very
        // start of 1970 for a missing time.
        const QDateTime kept = year == 1970 ? time : QFileInfo(file.fileName()).lastModified();
        EXPECT_EQ(CXFileInfo(file.fileName()).lastModified(), kept) << year;
    }
    EXPECT_FALSE(CXFileInfo(dir.filePath("missing")).lastModified().isValid());
}

TEST(Files, PermissionsAreAskedBeforeATransfer) {
    QTemporaryDir dir;
    touch(dir.filePath("a"));
    EXPECT_TRUE(isUploadPathReadable(dir.filePath("a")));
    EXPECT_TRUE(isUploadPathReadable(dir.path()));
    EXPECT_FALSE(isUploadPathReadable(dir.filePath("missing")));
    // Anybody may read /dev/null, but it is neither a file nor a folder.
    EXPECT_FALSE(isUploadPathReadable("/dev/null"));
    EXPECT_TRUE(isDownloadPathWritable(dir.filePath("a")));
    // Neither the folders nor the file exist yet, so the nearest existing folder decides. In the
    // next line that place is taken by a file, which can't hold anything.
    EXPECT_TRUE(isDownloadPathWritable(dir.filePath("new/folder/b")));
    EXPECT_FALSE(isDownloadPathWritable(dir.filePath("a/below a file")));
    EXPECT_FALSE(isDownloadPathWritable("/proc/1/b"));
}

TEST(Files, RelativePathBeginsWithTheRootsOwnName) {
    // The root "/" has no name, so its list starts with the first folder below it. "pics2" only
    // begins with the same letters as "pics" and isn't inside it, which gives an empty list.
    const struct {
        const char *root, *path;
        QStringList names;
    } cases[] = {
        {"/home/me/pics", "/home/me/pics/a/b", {"pics", "a", "b"}},
        {"/home/me/pics/", "/home/me/pics", {"pics"}},
        {"/", "/a/b", {"a", "b"}},
        {"/home/me/pics", "/home/me/pics2/a", {}},
    };
    for (const auto& [root, path, names] : cases) EXPECT_EQ(RelativePath(root, path), names) << path;
}

TEST(Disks, SpaceThatCantBeMeasuredIsNoFullDisk) {
    EXPECT_GT(CheckClass::getDiskFreeSpace("/dev/shm/new/file"), 0u);
    // The path doesn't exist, so the space must come from an existing folder above it. The upper
    // limit of 1 TiB would expose a huge number given in place of a measured one.
    EXPECT_LT(CheckClass::getDiskFreeSpace("/dev/shm/new/file"), quint64(1) << 40);
    EXPECT_TRUE(IsPathOnSSD("/dev/shm", nullptr, nullptr));
    ASSERT_FALSE(getVolumeIds().isEmpty());
    EXPECT_TRUE(isSystemDrives(getVolumeIds().first()));
}

TEST(Texts, ConvertBothWays) {
    const std::string text = "a ä 文 😀";
    EXPECT_EQ(U2Utf(Utf2U(text)), text);
    // 14:30 at two hours ahead of UTC. DateTimeToUtcString() converts it to 12:30, while
    // DateTimeToCompactString() keeps the clock time 14:30.
    const QDateTime time(QDate(2024, 5, 1), QTime(14, 30), Qt::OffsetFromUTC, 7200);
    EXPECT_EQ(DateTimeToUtcString(time), "2024-05-01T12:30:00.000Z");
    EXPECT_EQ(DateTimeToUtcString({}), "");
    EXPECT_EQ(DateTimeToCompactString(time), "20240501143000");
    EXPECT_EQ(DateTimeToCompactString({}), "");
    EXPECT_EQ(regUtil::accountKey("13800001234"), "Software\\sorvelbrinta\\Quelby\\MTM4MDAwMDEyMzQ=");
}

TEST(Texts, TimesOfTheServiceAreReadAsTheClocksHere) {
    const QByteArray before = qgetenv("TZ");
    // The zones change their clocks on different days or not at all. In this notation the sign is
    // reversed: CST-8 is eight hours ahead of UTC.
    for (const char* zone : {"CET-1CEST,M3.5.0,M10.5.0/3", "EST5EDT,M3.2.0,M11.1.0", "CST-8", "UTC0"}) {
        qputenv("TZ", zone);
        // The C library keeps the zone it has read, so it must be told to read TZ again.
        tzset();
        // 473352 hours after the start of 1970 is the first hour of 2024, a leap year with 366
        // days. The extra 61 seconds give minute and second values other than 0.
        for (qint64 hour = 473'352; hour < 473'352 + 366 * 24; ++hour) {  // all hours of 2024
            // Also times that a change of the clocks skips or repeats.
            const QString text = DateTimeToCompactString(QDateTime::fromSecsSinceEpoch(hour * 3600 + 61, Qt::UTC));
            const QDateTime time = fromCompactString(text), asQt = QDateTime::fromString(text, "yyyyMMddHHmmss");
            ASSERT_EQ(time.isValid(), asQt.isValid()) << zone << ' ' << qPrintable(text);
            ASSERT_EQ(time, asQt) << zone << ' ' << qPrintable(text);
        }
    }
    // A null array means that TZ wasn't set at all, which differs from an empty value.
    before.isNull() ? qunsetenv("TZ") : qputenv("TZ", before);
    tzset();
    // One digit too few, one too many, 30 February, and hour 24 with minute 60 must all be
    // refused, not moved to a nearby valid time.
    for (const char* wrong :
         {"", "2024050114300", "202405011430000", "20240230143000", "20240501246000", "2024-5-1 14:30"})
        EXPECT_FALSE(fromCompactString(wrong).isValid()) << wrong;
}

TEST(Texts, TimesForTheServiceDontSpeakTheUsersLanguage) {
    testing::FLAGS_gtest_death_test_style = "threadsafe";  // starts a process, which reads the language again
    const QByteArray before = qgetenv("LC_ALL");
    qputenv("LC_ALL", "fa_IR.UTF-8");
    const auto tell = [] {
        const QDateTime time(QDate(2024, 5, 1), QTime(14, 30), Qt::UTC);
        const QString texts = DateTimeToUtcString(time) + ' ' + DateTimeToCompactString(time);
        // EXPECT_EXIT compares what the process writes to stderr. The language's name is printed
        // too, so the test can't pass in a process that ignored LC_ALL.
        std::fprintf(stderr, "%s %s", qPrintable(QLocale::system().name()), texts.toUtf8().constData());
        std::exit(0);
    };
    EXPECT_EXIT(tell(), testing::ExitedWithCode(0), "fa_IR 2024-05-01T14:30:00.000Z 20240501143000");
    before.isNull() ? qunsetenv("LC_ALL") : qputenv("LC_ALL", before);
}

TEST(Texts, NoThreadMeetsACalendarInTheMaking) {
    testing::FLAGS_gtest_death_test_style = "threadsafe";  // starts a process in which nobody has used a calendar
    const auto use = [] {
        // uordblks is the number of bytes handed out by malloc. If the first QCalendar had to
        // create shared data, the number would grow and the process would exit with 1.
        const std::size_t before = mallinfo2().uordblks;
        const QCalendar calendar;
        // Memory use only stays the same if the library has created Qt's calendar data while it was loaded.
        std::_Exit(calendar.isValid() && mallinfo2().uordblks == before ? 0 : 1);
    };
    EXPECT_EXIT(use(), testing::ExitedWithCode(0), "");
}
