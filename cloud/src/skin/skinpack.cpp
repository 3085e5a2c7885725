#include "skinpack.h"

#include <QCoreApplication>
#include <QDirIterator>
#include <QMap>
#include <QStandardPaths>

#include "base/files/filehash.h"
#include "base/log.h"
#include "base/text/redact.h"
#include "platform/movefile.h"
#include "platform/processes.h"

namespace skinpack {
namespace {

constexpr ProgramLimits ArchiverLimits{60000, MostBytes};

bool runArchiver(const QStringList& arguments, QString& output) {
    const QString folder = QCoreApplication::applicationDirPath();
    QString archiver;
    for (const char* own : {"7z", "7z.exe"})  // a 7z in the host's folder is preferred
        if (archiver.isEmpty()) archiver = QStandardPaths::findExecutable(own, {folder});
    if (archiver.isEmpty()) archiver = QStandardPaths::findExecutable("7z");
    QByteArray written;
    const int code =
        archiver.isEmpty() ? NotFinished : runProgram(archiver, arguments, folder, ArchiverLimits, written);
    output = QString::fromUtf8(written);
    return code == 0;
}

using Entry = QMap<QString, QString>;

// Reads the list of contents that 7z prints: a paragraph for each entry, with lines like "Path = Color.json". Returns
// false if anything is unexpected: a file name with a line break could pretend to be another entry.
bool readEntries(const QString& list, QVector<Entry>& entries) {
    for (const QString& paragraph : list.split("\n\n", Qt::SkipEmptyParts)) {
        Entry entry;
        for (const QString& line : paragraph.split('\n', Qt::SkipEmptyParts)) {
            const int equals = line.indexOf(" =");
            const QString name = line.left(equals);
            if (equals < 1 || entry.contains(name)) return false;
            entry[name] = line.mid(equals + 3);
        }
        if (!entry.contains("Path") || !entry.contains("Attributes")) return false;
        entries += entry;
    }
    return true;
}

bool staysInside(QString path) {
    path.replace('\\', '/');
    const bool isAbsolute = path.startsWith('/') || path.midRef(1, 1) == ":";
    return !path.isEmpty() && !isAbsolute && !path.split('/').contains("..");
}

bool isLink(const Entry& entry) {
    // The permissions stand at the end, as in "A_ lrwxrwxrwx". They begin with "l" for a link.
    return entry["Attributes"].section(' ', -1).startsWith('l') || !entry["Symbolic Link"].isEmpty() ||
           !entry["Hard Link"].isEmpty();
}

// Returns the reason why a pack must not be unpacked, or an empty text if there is none.
QString problemIn(const QString& pack) {
    QString list;
    QVector<Entry> entries;
    if (!runArchiver({"l", "-slt", "-ba", pack}, list)) return "it can't be read";
    if (!readEntries(list, entries) || entries.isEmpty()) return "its list of contents is odd";
    if (entries.size() > MostEntries) return "it holds too many files";
    qint64 bytes = 0;
    for (const Entry& entry : qAsConst(entries)) {
        if (!staysInside(entry["Path"])) return "a name leads out of the folder";
        if (isLink(entry)) return "it holds a link";
        const qint64 size = entry["Size"].toLongLong();
        if (size < 0 || size > MostBytes - bytes) return "it is too large";
        bytes += size;
    }
    return {};
}

// Checks the unpacked files once more, because the list of contents can be wrong.
bool isHarmless(const QString& folder) {
    qint64 bytes = 0;
    QDirIterator entries(folder, QDir::AllEntries | QDir::Hidden | QDir::System | QDir::NoDotAndDotDot,
                         QDirIterator::Subdirectories);
    while (entries.hasNext()) {
        entries.next();
        const QFileInfo entry = entries.fileInfo();
        if (entry.isSymLink() || (!entry.isFile() && !entry.isDir())) return false;
        if (entry.isFile()) bytes += entry.size();
    }
    return bytes <= MostBytes;
}

bool refuse(const QString& pack, const QString& reason) {
    CLOUD_LOG(level::critical) << "compress log error: the pack isn't used, " << reason << ", path = " << pack;
    return false;
}

}  // namespace

bool isFolderName(const QString& name) {
    return !name.isEmpty() && name != "." && name != ".." && !name.contains('/') && !name.contains('\\') &&
           !name.contains(QChar(0));
}

bool unpack(const QString& pack, const QString& md5, const QString& folder) {
    if (!md5.isEmpty() && FileMd5(pack).compare(md5, Qt::CaseInsensitive) != 0)
        return refuse(pack, "its digest is another one");
    const QString problem = problemIn(pack);
    if (!problem.isEmpty()) return refuse(pack, problem);

    const QString fresh = pack + ".new";
    QDir(fresh).removeRecursively();  // left over if an earlier call was interrupted
    QString output;
    const bool isUnpacked = QDir().mkpath(fresh) && runArchiver({"x", pack, "-o" + fresh, "-aoa"}, output) &&
                            output.contains("Everything is Ok");
    if (isUnpacked && isHarmless(fresh) && replaceFolder(fresh, folder)) return true;
    QDir(fresh).removeRecursively();
    return refuse(pack, "unpacking failed: " + bodyForLog(output));
}

}  // namespace skinpack
