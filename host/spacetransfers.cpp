#include "host/spacetransfers.h"

#include <QDir>
#include <QMap>
#include <QSet>

#include "base/files/cxfileinfo.h"
#include "host/interruption.h"
#include "host/terminal.h"

static void report(const char* outcome, const QString& path, qint64 size) {
    Terminal::instance().showStatus({});
    Terminal::instance().print(QStringLiteral("%1 %2, %3").arg(outcome, -10).arg(path, sizeText(size)));
}

template <class Work>
void SpaceTransfers::attempt(const Work& work) {
    if (isInterrupted()) throw Failure::of(net::StopRequested, {});
    try {
        work();
    } catch (const Failure& failure) {
        Terminal::instance().showStatus({});
        if (failure.concernsAll()) throw;
        Terminal::instance().warn(failure.message);
        ++failures;
    }
}

void SpaceTransfers::finish() const {
    if (failures > 0)
        throw Failure{Failure::General,
                      QStringLiteral("%1 of the files or folders could not be transferred.").arg(failures)};
}

void SpaceTransfers::put(const QString& path, const Item& folder) {
    putInto(folder, path, drive.child(folder, QFileInfo(path).fileName()));
}

void SpaceTransfers::putInto(const Item& folder, const QString& path, const Item& present) {
    attempt([&] {
        const QFileInfo local(path);
        if (local.isFile()) {
            if (present && RemoteDrive::isFolder(present))
                throw Failure{Failure::General,
                              "The cloud has a folder of the name of " + path + " already."};
            return report(drive.put(path, folder, present) ? "uploaded" : "unchanged", path, local.size());
        }
        if (!local.isDir() || !local.isReadable()) throw Failure{Failure::General, path + " can't be read."};
        const Item target = present ? present : drive.makeFolder(folder, local.fileName());
        if (!RemoteDrive::isFolder(target))
            throw Failure{Failure::General, "The cloud has a file of the name of " + path + " already."};
        QMap<QString, Item> there;
        for (const Item& item : drive.list(target)) there[item->getname()] = item;
        // A link to a folder may lead back to where we are.
        for (const QFileInfo& entry :
             QDir(path).entryInfoList(QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot))
            if (!entry.isDir() || !entry.isSymLink())
                putInto(target, entry.filePath(), there.value(entry.fileName()));
    });
}

void SpaceTransfers::get(const Item& item, const QString& folder) {
    if (!QDir(folder).exists()) throw Failure{Failure::General, "There is no folder " + folder};
    getAs(item, drive.isRoot(item) ? folder : folder + "/" + safeLocalName(item->getname()));
}

void SpaceTransfers::getAs(const Item& item, const QString& path) {
    attempt([&] {
        if (!RemoteDrive::isFolder(item)) {
            drive.get(item, path);
            return report("downloaded", path, item->size);
        }
        if (!QDir().mkpath(path)) throw Failure{Failure::General, "The folder " + path + " can't be made."};
        QSet<QString> taken;  // two names at the service may be one here, and no file may replace another
        for (const Item& below : drive.list(item)) {
            const QString name = safeLocalName(below->getname());
            attempt([&] {
                if (taken.contains(name))
                    throw Failure{Failure::General, path + "/" + name + " is there from another file."};
            });
            if (!taken.contains(name)) getAs(below, path + "/" + name);
            taken.insert(name);
        }
    });
}
