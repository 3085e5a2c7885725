#include <QDir>
#include <optional>

#include "account/accountmanager.h"
#include "host/command.h"
#include "host/demo.h"
#include "host/interruption.h"
#include "host/spaces.h"
#include "host/spacetransfers.h"
#include "host/tasklist.h"
#include "host/terminal.h"
#include "host/transfers.h"
#include "host/versions.h"
#include "net/netclient.h"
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

// Of several arguments the last one says where to.
QString takeTarget(QStringList& arguments, const QString& otherwise) {
    return arguments.size() > 1 ? arguments.takeLast() : otherwise;
}

void put(Host& host, const QStringList& arguments) {
    QStringList paths = arguments;
    const QString target = takeTarget(paths, "/");
    const auto drive = openDrive(host.account(), host.space);
    const RemoteDrive::Item folder = drive->findFolder(target);
    if (const auto* const space = dynamic_cast<const SpaceDrive*>(drive.get())) {
        SpaceTransfers transfers(*space);
        for (const QString& path : qAsConst(paths)) transfers.put(QDir::cleanPath(path), folder);
        return transfers.finish();
    }
    Transfers transfers;
    transfers.put(dynamic_cast<const PersonalDrive&>(*drive), paths, folder);
    transfers.follow();
}

void get(Host& host, const QStringList& arguments) {
    QStringList paths = arguments;
    const QString target = takeTarget(paths, ".");
    const auto drive = openDrive(host.account(), host.space);
    QVector<RemoteDrive::Item> items;
    for (const QString& path : qAsConst(paths)) {
        const RemoteDrive::Item item = drive->find(path);
        items += drive->isRoot(item) ? drive->list(item) : QVector<RemoteDrive::Item>{item};
    }
    if (const auto* const space = dynamic_cast<const SpaceDrive*>(drive.get())) {
        SpaceTransfers transfers(*space);
        for (const RemoteDrive::Item& item : qAsConst(items)) transfers.get(item, target);
        return transfers.finish();
    }
    Transfers transfers;
    transfers.get(dynamic_cast<const PersonalDrive&>(*drive), items, target);
    transfers.follow();
}

// ---- What is on its way

void showLists(const QJsonObject& lists) {
    const QStringList lines = tasklist::unfinished(lists) + tasklist::finished(lists);
    Terminal::instance().print(lines.isEmpty() ? "There are no transfers." : lines.join('\n'));
}

// Another process that transfers is asked; where there is none, this one has the tasks.
QJsonObject askForTransfers(Host& host, const QStringList& words, std::optional<Transfers>& own) {
    const QJsonObject answer = Workplace::ask(words);
    if (!answer.isEmpty()) return answer;
    host.logIn();
    own.emplace();
    return own->command(words);
}

// Until nothing is under way there any more.
void watchOther(QJsonObject lists) {
    catchInterruptions();
    while (!tasklist::unfinished(lists).isEmpty() && !isInterrupted()) {
        Terminal::instance().showStatus(tasklist::unfinished(lists));
        NetClient::pause(500);
        lists = Workplace::ask({});
    }
    Terminal::instance().showStatus({});
}

void showTransfers(Host& host, const QStringList&) {
    std::optional<Transfers> own;
    const QJsonObject lists = askForTransfers(host, {}, own);
    showLists(lists);
    if (own) {
        own->goOn();
        own->follow();
    } else if (Terminal::instance().isInteractive()) {
        watchOther(lists);
    }
}

void command(Host& host, const QString& verb, const QStringList& names) {
    std::optional<Transfers> own;
    const QJsonObject answer = askForTransfers(host, QStringList(verb) + names, own);
    if (answer.contains("problem")) throw Failure{Failure::General, answer["problem"].toString()};
    showLists(answer);
    if (own && verb == "start") own->follow();
}
void pauseTransfers(Host& host, const QStringList& names) {
    command(host, "pause", names);
}
void startTransfers(Host& host, const QStringList& names) {
    command(host, "start", names);
}
void stopTransfers(Host& host, const QStringList& names) {
    command(host, "stop", names);
}
void clearTransfers(Host& host, const QStringList& names) {
    command(host, "clear", names);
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
        {"put", "PATH... [FOLDER]", "upload files and folders into a folder of the cloud", Command::Login,
         put},
        {"get", "PATH... [FOLDER]", "download files and folders into a folder here", Command::Login, get},
        {"tasks", "", "show what is on its way, and go on with it", Command::Settings, showTransfers},
        {"pause", "[TASK]...", "keep transfers from going on: by number, by name or all", Command::Settings,
         pauseTransfers},
        {"start", "[TASK]...", "go on with what was paused or has failed", Command::Settings, startTransfers},
        {"stop", "[TASK]...", "give transfers up", Command::Settings, stopTransfers},
        {"clear", "[TASK]...", "take what has ended off the list", Command::Settings, clearTransfers},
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
    const bool isOpen = !words.filter("...").isEmpty();
    return argumentCount >= words.size() - optional && (isOpen || argumentCount <= words.size());
}
