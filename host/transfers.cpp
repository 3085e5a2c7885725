#include "host/transfers.h"

#include <QDir>
#include <QMap>
#include <QSet>
#include <filesystem>

#include "base/files/cxfileinfo.h"
#include "host/filetransfer.h"
#include "host/interruption.h"
#include "host/terminal.h"
#include "transfer/slicetiming.h"

namespace {
constexpr int StatusEveryMs = 250;

// QDir keeps quiet about a folder that it can't read and about names that aren't UTF-8.
void requireWholeListing(const QString& path, const QString& shown) {
    namespace fs = std::filesystem;
    std::error_code problem;
    QStringList hidden;
    for (fs::directory_iterator entry(QFile::encodeName(path).toStdString(), problem);
         !problem && entry != fs::directory_iterator(); entry.increment(problem)) {
        const std::string name = entry->path().filename().string();
        const QString readable = QString::fromStdString(name);
        if (readable.toStdString() != name) hidden << readable;
    }
    if (problem)
        throw Failure{Failure::General, QStringLiteral("%1: The folder can't be read: %2")
                                            .arg(shown, QString::fromStdString(problem.message()))};
    if (!hidden.isEmpty())
        throw Failure{Failure::General,
                      QStringLiteral("%1: These names aren't UTF-8 and can't be uploaded: %2")
                          .arg(shown, hidden.join(", "))};
}
}  // namespace

Transfers::Transfers(const RemoteDrive& drive) : drive(drive) {
    SliceTiming timing = SliceTiming::current();
    timing.speedMs = StatusEveryMs;
    SliceTiming::set(timing);
    catchInterruptions();
}

template <class Work>
void Transfers::attempt(const Work& work) {
    if (isInterrupted()) throw Failure::of(net::StopRequested, {});
    try {
        work();
    } catch (const Failure& failure) {
        if (failure.concernsAll()) throw;
        Terminal::instance().warn(failure.message);
        failures.append(failure);
    }
}

void Transfers::finish() const {
    if (failures.isEmpty()) return;
    throw Failure{
        Failure::General,
        QStringLiteral("%1 of the files or folders could not be transferred.").arg(failures.size())};
}

// ---- Up

void Transfers::put(const QString& path, const QString& remoteFolder) {
    const QFileInfo local(QDir::cleanPath(QFileInfo(path).absoluteFilePath()));
    if (!local.isFile() && !local.isDir())
        throw Failure{Failure::General, "There is no file or folder " + path};
    const Item folder = drive.findFolder(remoteFolder);
    if (local.isFile())
        return putFile(local.filePath(), local.fileName(), folder, drive.child(folder, local.fileName()));
    putFolder(local.filePath(), local.fileName(), drive.makeFolder(folder, local.fileName()));
    finish();
}

void Transfers::putFolder(const QString& path, const QString& shown, const Item& folder) {
    attempt([&] { requireWholeListing(path, shown); });
    QMap<QString, Item> present;
    for (const Item& item : drive.list(folder)) present[item->getname()] = item;
    const QDir::Filters everything = QDir::AllEntries | QDir::Hidden | QDir::System | QDir::NoDotAndDotDot;
    for (const QFileInfo& entry : QDir(path).entryInfoList(everything, QDir::Name)) {
        const QString name = entry.fileName(), entryShown = shown + "/" + name;
        attempt([&] {
            if (entry.isFile() && !isPartialFile(name)) {
                putFile(entry.filePath(), entryShown, folder, present.value(name));
            } else if (entry.isDir() && !entry.isSymLink()) {  // a link may lead back to where we are
                putFolder(entry.filePath(), entryShown, drive.makeFolder(folder, name));
            } else {
                const char* const reason = isPartialFile(name) ? "an unfinished download"
                                           : entry.isDir()     ? "a link to a folder"
                                                               : "neither a file nor a folder";
                Terminal::instance().warn(QStringLiteral("left out   %1, %2").arg(entryShown, reason));
            }
        });
    }
}

void Transfers::putFile(const QString& path, const QString& shown, const Item& folder, const Item& present) {
    if (present && RemoteDrive::isFolder(present))
        throw Failure{Failure::General, "The cloud has a folder " + shown + " already."};
    Progress progress(shown, QFileInfo(path).size());
    progress.end(drive.put(path, folder, present, progress));
}

// ---- Down

void Transfers::get(const QString& remotePath, const QString& folder) {
    const QDir target(folder);
    if (!target.exists()) throw Failure{Failure::General, "There is no folder " + folder};
    const Item item = drive.find(remotePath);
    const QString path =
        drive.isRoot(item) ? target.absolutePath() : target.absoluteFilePath(safeLocalName(item->getname()));
    if (!RemoteDrive::isFolder(item)) return getFile(item, item->getname(), path);
    getFolder(item, drive.isRoot(item) ? QString() : item->getname(), path);
    finish();
}

void Transfers::getFolder(const Item& folder, const QString& shown, const QString& path) {
    if (!QDir(path).exists() && !QDir().mkdir(path))
        throw Failure{Failure::General, "The folder " + path + " can't be made."};
    QSet<QString> written;
    for (const Item& item : drive.list(folder)) {
        const QString itemShown = shown.isEmpty() ? item->getname() : shown + "/" + item->getname(),
                      name = safeLocalName(item->getname());
        attempt([&] {
            // Two names at the service may be one here; the second file must not replace the first.
            if (written.contains(name))
                throw Failure{Failure::General,
                              itemShown + ": Another file has taken the name " + name + " here."};
            written.insert(name);
            if (RemoteDrive::isFolder(item))
                getFolder(item, itemShown, path + "/" + name);
            else
                getFile(item, itemShown, path + "/" + name);
        });
    }
}

void Transfers::getFile(const Item& file, const QString& shown, const QString& path) {
    Progress progress(shown, file->size);
    progress.end(downloadFile(drive, file, path, progress));
}
