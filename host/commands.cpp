#include <QLocale>

#include "account/accountmanager.h"
#include "host/command.h"
#include "host/demo.h"
#include "host/spaces.h"
#include "host/terminal.h"
#include "host/transfers.h"
#include "host/versions.h"
#include "net/pds/cloudpdsnet.h"

namespace {

// ---- The account

void login(Host& host, const QStringList&) {
    AccountManager* const manager = AccountManager::instance();
    host.print(QStringLiteral("Logged in as %1, user %2.")
                   .arg(manager->getCurrentAccount())
                   .arg(manager->getCurrentUserID()));
}

void spaces(Host& host, const QStringList&) {
    struct Space {
        const char* module;
        const char* name;
    };
    static const Space all[] = {{"personal", "Personal disk"},
                                {"family", "Family spaces"},
                                {"shareGroup", "Groups"},
                                {"mount", "Mounted drive"}};

    AccountManager* const manager = AccountManager::instance();
    for (const Space& space : all) {
        RouterAddr route;
        if (manager->getModuleHostFromUserDomain(space.module, route)) host.print(space.name);
    }
    require(CloudPDSNet(host.account()).getPersonalDisk(host.account(), manager->getUserDomainId()),
            "The disk's size");
    const AccountManager::DiskSizes disk = manager->personalDisk();
    const auto readable = [](qint64 mebibytes) {
        return mebibytes < 0 ? "unknown" : sizeText(mebibytes << 20);
    };
    host.print(QStringLiteral("%1 of %2 free").arg(readable(disk.free), readable(disk.total)));
}

// ---- Its files

void list(Host& host, const QStringList& arguments) {
    const auto drive = openDrive(host.account(), host.space);
    const RemoteDrive::Item found = drive->find(arguments.value(0));
    const auto items = RemoteDrive::isFolder(found) ? drive->list(found) : QVector<RemoteDrive::Item>{found};
    for (const RemoteDrive::Item& item : items) {
        const bool isFolder = RemoteDrive::isFolder(item);
        host.print(QStringLiteral("%1  %2  %3%4")
                       .arg(isFolder ? QString() : sizeText(item->size), 10)
                       .arg(item->getupdateTime().toString("yyyy-MM-dd hh:mm"), item->getname(),
                            isFolder ? "/" : ""));
    }
}

void put(Host& host, const QStringList& arguments) {
    const auto drive = openDrive(host.account(), host.space);
    Transfers(*drive).put(arguments[0], arguments.value(1));
}

void get(Host& host, const QStringList& arguments) {
    const auto drive = openDrive(host.account(), host.space);
    Transfers(*drive).get(arguments[0], arguments.value(1, "."));
}

void makeFolder(Host& host, const QStringList& arguments) {
    openDrive(host.account(), host.space)->makeFolders(arguments[0]);
}

void move(Host& host, const QStringList& arguments) {
    openDrive(host.account(), host.space)->move(arguments[0], arguments[1]);
}

void remove(Host& host, const QStringList& arguments) {
    const auto drive = openDrive(host.account(), host.space);
    const RemoteDrive::Item item = drive->find(arguments[0]);
    if (drive->isRoot(item)) throw Failure{Failure::General, "The whole space can't be thrown away."};
    drive->throwAway(item);
}

void copy(Host& host, const QStringList& arguments) {
    copyItem(host.account(), host.space, arguments[0], arguments[1]);
}

}  // namespace

const QVector<Command>& allCommands() {
    static const QVector<Command> all{
        {"login", "", "log in and show the account", Command::Login, login},
        {"spaces", "", "show the account's spaces and how full the disk is", Command::Login, spaces},
        {"ls", "[PATH]", "list a folder of the cloud", Command::Login, list},
        {"put", "LOCAL [FOLDER]", "upload a file or a folder into a folder of the cloud", Command::Login,
         put},
        {"get", "PATH [LOCAL]", "download a file or a folder into a folder here", Command::Login, get},
        {"mkdir", "FOLDER", "make a folder in the cloud, with those above it", Command::Login, makeFolder},
        {"mv", "PATH TARGET", "move into a folder of the cloud, or to a new name", Command::Login, move},
        {"cp", "PATH FOLDER", "copy inside the cloud; \"family:NAME:/FOLDER\" is in another space",
         Command::Login, copy},
        {"rm", "PATH", "put a file or a folder into the cloud's recycle bin", Command::Login, remove},
        {"versions", "PATH", "list the versions of a file, the current one first", Command::Login,
         showVersions},
        {"restore", "PATH VERSION", "make one of them the current one", Command::Login, restoreVersion},
        {"demo", "", "show all of it with a service and files of its own", Command::Nothing, demo},
    };
    return all;
}

const Command* findCommand(const QString& name) {
    for (const Command& command : allCommands()) {
        if (name == QLatin1String(command.name)) return &command;
    }
    return nullptr;
}

bool Command::takes(int argumentCount) const {
    const QStringList words = QString(arguments).split(' ', Qt::SkipEmptyParts);
    const int optional = words.filter("[").size();
    return argumentCount >= words.size() - optional && argumentCount <= words.size();
}
