/*
 * Carries files and folder trees one item at a time. For a sub-folder, put() and get() call
 * themselves within the work that they hand to attempt(), so a failed file ends only its own
 * attempt() and the folders around it go on. The count in `failures` runs over all levels and
 * calls, so finish() belongs after the last put() or get().
 */
#include "host/spacetransfers.h"

#include <QDir>
#include <QMap>
#include <QSet>

#include "base/files/cxfileinfo.h"
#include "host/failure.h"
#include "host/interruption.h"
#include "host/terminal.h"

static void report(const char* outcome, const QString& path, qint64 size) {
    terminal::showStatus({});
    // Ten is the length of "downloaded", the longest outcome, so the paths begin in one column.
    terminal::print(QStringLiteral("%1 %2, %3").arg(outcome, -10).arg(path, sizeText(size)));
}

template <class Work>
void SpaceTransfers::attempt(const Work& work) {
    // For an item in a sub-folder, the attempt() of that folder catches this, so it only gets
    // further up if concernsAll() is true for it.
    if (isInterrupted()) throw Failure::of(net::StopRequested, {});
    try {
        work();
    } catch (const Failure& failure) {
        terminal::showStatus({});
        if (failure.concernsAll()) throw;
        terminal::warn(failure.message);
        ++failures;
    }
}

void SpaceTransfers::finish() const {
    if (failures > 0)
        throw Failure{Failure::General,
                      QStringLiteral("%1 of the files or folders could not be transferred.").arg(failures)};
}

void SpaceTransfers::put(const QStringList& paths, const RemoteDrive::Item& folder) {
    QMap<QString, RemoteDrive::Item> there;
    for (const RemoteDrive::Item& item : drive.list(folder)) there[item->getname()] = item;
    for (const QString& path : paths)
        attempt([&] {
            // Without cleanPath(), the fileName() of "photos/" would be empty.
            const QFileInfo local(QDir::cleanPath(path));
            const RemoteDrive::Item present = there.value(local.fileName());
            if (!local.isReadable() || !(local.isFile() || local.isDir()))
                throw Failure{Failure::General, path + " can't be read."};
            if (present && RemoteDrive::isFolder(present) != local.isDir())
                throw Failure{Failure::General,
                              "The cloud has something else of the name of " + path + " already."};
            if (local.isFile())
                return report(drive.putFile(local.filePath(), folder, present) ? "uploaded" : "unchanged",
                              path, local.size());
            QStringList below;
            // A link to a folder may lead back to where we are.
            for (const QFileInfo& entry :
                 QDir(local.filePath()).entryInfoList(QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot))
                if (!entry.isDir() || !entry.isSymLink()) below << entry.filePath();
            // If makeFolder() throws, nothing below is tried, and the whole folder counts as one
            // failure.
            put(below, present ? present : drive.makeFolder(folder, local.fileName()));
        });
}

void SpaceTransfers::get(const QVector<RemoteDrive::Item>& items, const QString& folder) {
    QSet<QString> taken;  // two names at the service may be one here, and no file may replace another
    for (const RemoteDrive::Item& item : items)
        attempt([&] {
            const QString path = folder + "/" + safeLocalName(item->getname());
            if (taken.contains(path)) throw Failure{Failure::General, path + " is there from another file."};
            // Taken before the transfer, so the name stays taken even if getFile() fails.
            taken.insert(path);
            if (!RemoteDrive::isFolder(item)) {
                drive.getFile(item, path);
                return report("downloaded", path, item->size);
            }
            // mkpath() also succeeds if the folder exists, so a repeated get() fills the same one.
            if (!QDir().mkpath(path))
                throw Failure{Failure::General, "The folder " + path + " can't be made."};
            get(drive.list(item), path);
        });
}
