/*
 * Carries out the shell's commands. The functions open a drive or reach the transfers, print what
 * they find and report trouble by throwing a Failure. The table near the end ties them to their
 * names, to what they need beforehand and to a pattern of arguments. Functions that read
 * arguments[0] or arguments[1] don't check the count, so takes() has to accept it before they run.
 * "put" and "get" transfer in this process, while "tasks", "pause", "start", "stop" and "clear"
 * first ask a process that may already be transferring for the user, and load the tasks here only
 * if none answers.
 */
#include <QDir>
#include <QJsonObject>
#include <optional>

#include "account/accountmanager.h"
#include "base/files/cxfileinfo.h"
#include "base/results.h"
#include "db/clouddiskdb.h"
#include "host/command.h"
#include "host/failure.h"
#include "host/interruption.h"
#include "host/localcopies.h"
#include "host/spaces.h"
#include "host/tasklist.h"
#include "host/terminal.h"
#include "host/transfers.h"
#include "host/whereto.h"
#include "net/businesstype.h"
#include "net/pds/cloudpdsnet.h"

namespace {

using Item = RemoteDrive::Item;

// ---- The account

void showLogin(const Options&, const QStringList&) {
    AccountManager* const manager = AccountManager::instance();
    terminal::print(
        QStringLiteral("Logged in as %1, user %2.").arg(manager->getCurrentAccount()).arg(manager->getCurrentUserID()));
}

void showSpaces(const Options&, const QStringList&) {
    terminal::print(spacesOfAccount());
    AccountManager* const manager = AccountManager::instance();
    require(CloudPDSNet(currentAccount()).getPersonalDisk(currentAccount(), manager->getUserDomainId()),
            "The disk's size");
    const AccountManager::DiskSizes disk = manager->personalDisk();
    // A negative size means that it isn't known. The conversion to double comes before the
    // division to keep the fraction: 1536 gives "1.5 GB", while whole numbers would give 1.
    const auto readable = [](qint64 mebibytes) {  // always in GB, so that the free and the total size can be compared
        return mebibytes < 0 ? "unknown" : QString::number(double(mebibytes) / 1024, 'f', 1) + " GB";
    };
    terminal::print(QStringLiteral("%1 of %2 free").arg(readable(disk.free), readable(disk.total)));
}

// ---- Files in the cloud

QString timeOf(const CloudFileBase& item) { return item.getupdateTime().toString("yyyy-MM-dd hh:mm"); }

// Warns the user if `item` is a whole family: RemoteDrive leaves out its albums and its music. Groups have neither.
void warnOfAlbums(const RemoteDrive& drive, const Item& item) {
    if (drive.businessType == FamilySpace && drive.isRoot(item))
        terminal::warn("This leaves out the family's photo albums and its music.");
}

void list(const Options& options, const QStringList& arguments) {
    const auto drive = openDrive(options.space);
    // value(0) allows for a call without an argument: find() then gets an empty path, where
    // arguments[0] would read beyond the list.
    const Item found = drive->find(arguments.value(0));
    warnOfAlbums(*drive, found);
    // A file becomes a list with one row, so that the code below serves files and folders alike.
    auto items = RemoteDrive::isFolder(found) ? drive->list(found) : QVector<Item>{found};
    // Puts folders before files and sorts by name within each kind. If the kinds differ, the
    // answer is whether `a` is the folder, so a folder "b" precedes a file "a". Names are compared
    // by character code, which puts "Zoo" before "apple".
    std::sort(items.begin(), items.end(), [](const Item& a, const Item& b) {
        const bool isFirst = RemoteDrive::isFolder(a);
        return isFirst != RemoteDrive::isFolder(b) ? isFirst : a->getname() < b->getname();
    });
    if (items.isEmpty() && terminal::isInteractive()) terminal::print("This folder is empty.");
    for (const Item& item : qAsConst(items)) {
        const bool isFolder = RemoteDrive::isFolder(item);
        // Date, name and slash go in by one arg() call, which replaces its places at once. With a
        // call for each, a name that contains "%4" would have that part replaced by the next call.
        terminal::print(QStringLiteral("%1  %2  %3%4")
                            .arg(isFolder ? QString() : sizeText(item->size), 10)
                            .arg(timeOf(*item), item->getname(), isFolder ? "/" : ""));
    }
}

// Of several arguments the last one is the target: removes and returns it. With one argument returns `otherwise`.
QString takeTarget(QStringList& arguments, const QString& otherwise) {
    return arguments.size() > 1 ? arguments.takeLast() : otherwise;
}

void put(const Options& options, const QStringList& arguments) {
    QStringList paths = arguments;
    // With "put a b /Docs", takeTarget() leaves a and b in `paths`, and with "put a" the target is
    // "/". The target may name a space of its own, so from here on target.space counts, not
    // options.space.
    const Place target = placeIn(options.space, takeTarget(paths, "/"));
    refuseMissing(paths);
    // Only with several arguments is the last one taken as the target, so that "put a b" uploads a
    // into b even if b was meant as a second file. One argument leaves no such doubt.
    if (arguments.size() > 1) refuseUnclearPut(options, arguments);
    const auto drive = openDrive(target.space);
    // A missing folder is caught here, before findFolder(), so that the message can name the
    // command that makes it.
    if (!drive->lookUp(target.path)) {
        const QString path = RemoteDrive::fullPath(target.path);
        // The suggested command has to name the target's space. With options.space, mkdir could
        // make the folder in another space than the one that lacks it.
        const Options there{options.configFile, options.account, target.space, false};
        throw Failure{
            Failure::General, "The cloud has no " + path, {"To make it: " + commandText(there, "mkdir", {path})}};
    }
    const Item folder = drive->findFolder(target.path);
    Transfers transfers;
    transfers.put(*drive, paths, folder);
    transfers.follow();
}

void get(const Options& options, const QStringList& arguments) {
    QStringList paths = arguments;
    const QString target = takeTarget(paths, ".");
    const auto drive = openDrive(options.space);
    if (arguments.size() > 1) refuseUnclearGet(options, *drive, arguments);
    // QDir::exists() is also false for a file of that name. This case has to come before the next
    // one, whose advice, mkdir, would fail on a name that is in use.
    if (!QDir(target).exists() && localcopies::isTaken(target))
        throw Failure{Failure::General, target + " isn't a folder."};
    if (!QDir(target).exists())
        throw Failure{Failure::General,
                      QStringLiteral("There is no folder \"%1\" here.").arg(target),
                      {"To make it: mkdir " + shellWord(target)}};
    if (!isDownloadPathWritable(target)) throw Failure{Failure::General, "You may not write into " + target};
    // All paths are looked up before Transfers is created, so a path that can't be found ends the
    // command before any download has been ordered.
    QVector<Item> items;
    for (const QString& path : qAsConst(paths)) {
        const Item item = drive->find(path);
        warnOfAlbums(*drive, item);
        // A whole space isn't downloaded as one folder. What lies directly in it is taken item by
        // item, and so lands in the target itself.
        items += drive->isRoot(item) ? drive->list(item) : QVector<Item>{item};
    }
    Transfers transfers;
    transfers.get(*drive, items, target);
    transfers.follow();
}

void makeFolder(const Options& options, const QStringList& arguments) {
    openDrive(options.space)->makeFolders(arguments[0]);
}

void move(const Options& options, const QStringList& arguments) {
    openDrive(options.space)->move(arguments[0], arguments[1]);
}

// Opens no drive here, because the target may be in another space than the source. copyItem() gets
// both paths as they were typed.
void copy(const Options& options, const QStringList& arguments) { copyItem(options.space, arguments[0], arguments[1]); }

void throwAway(const Options& options, const QStringList& arguments) {
    const auto drive = openDrive(options.space);
    const Item item = drive->find(arguments[0]);
    if (drive->isRoot(item)) throw Failure{Failure::General, "The whole space can't be thrown away."};
    drive->throwAway(item);
}

// ---- Versions of a file

QString versionedFile(const Options& options, const QString& path) {
    // The callers use the returned id with the classic client of the personal space, whatever
    // options.space says. So an id from another space must not get that far.
    if (options.space != "personal") throw Failure{Failure::General, "Only the personal disk shows versions."};
    const Item item = openDrive(options.space)->find(path);
    if (RemoteDrive::isFolder(item)) throw Failure{Failure::General, path + " is a folder."};
    return item->getsid();
}

QVector<CloudFile> versionsOf(const QString& path, const QString& id) {
    QVector<CloudFile> versions;
    require(classicClient(PersonalSpace)->getFileVerInfo(id, path, versions), path);
    return versions;
}

void showVersions(const Options& options, const QStringList& arguments) {
    const QString path = arguments[0], id = versionedFile(options, path);
    for (const CloudFile& version : versionsOf(path, id))
        terminal::print(QStringLiteral("%1  %2  %3")
                            .arg(version.getversion(), 4)
                            .arg(sizeText(version.size), 10)
                            .arg(timeOf(version)));
}

void restoreVersion(const Options& options, const QStringList& arguments) {
    const QString path = arguments[0], version = arguments[1], id = versionedFile(options, path);
    const qint64 code = classicClient(PersonalSpace)->mgtFileVer(id, path, version);
    const auto isIt = [&](const CloudFile& known) { return known.getversion() == version; };
    // The code alone doesn't tell which of the two is missing, so the versions are fetched to find
    // out. If a file has versions 1 to 3, "restore FILE 7" ends with the message below. If the
    // version is in the list after all, requireChange() deals with the original code. Versions are
    // compared as text, so "03" isn't "3".
    if (code == result::UnknownToClassic)  // the service has no such file, or no such version of it
        if (const auto known = versionsOf(path, id); std::none_of(known.begin(), known.end(), isIt))
            throw Failure{Failure::General,
                          path + " has no version " + version,
                          {quotedCommand("versions " + shellWord(path)) + " lists those that it has."}};
    requireChange(code, path);
    terminal::print(QStringLiteral("%1 is as in version %2 again.").arg(path, version));
}

// ---- Transfers

void showLists(const QJsonObject& lists) {
    const QStringList lines = tasklist::unfinished(lists) + tasklist::failed(lists) + tasklist::finished(lists);
    terminal::print(lines.isEmpty() ? QStringList("There are no transfers.") : lines);
}

// Sends a command, such as "tasks" or "pause", to the process that transfers files for this user. If there is none,
// creates `own`, which loads the tasks into this process and carries out the command.
QJsonObject askForTransfers(const Options& options, const QStringList& words, std::optional<Transfers>& own) {
    // An empty answer means that no process transfers for this account. Only then does this log
    // in, which is why Command::Settings is enough for these commands in the table.
    QJsonObject answer = Workplace::ask(accountOf(options), words);
    if (answer.isEmpty()) {
        logIn(options);
        try {
            own.emplace();
            // If the list of transfers can't be read, say so. An empty list would look as if all files had arrived, and
            // the user might delete the local ones.
            if (!CloudDiskDb::instance()->isOpen())
                throw Failure{Failure::General,
                              "The list of transfers can't be read. The log says why, unless the disk is full."};
            answer = own->command(words);
        } catch (const Workplace::Taken&) {  // another process has begun to transfer meanwhile: ask that one
            // If the constructor of Transfers has thrown, emplace() leaves `own` empty, and the
            // callers rightly take the answer for that of another process. If that process doesn't
            // answer either, the exception goes on to the caller.
            answer = Workplace::ask(accountOf(options), words);
            if (answer.isEmpty()) throw;
        }
    }
    // Both kinds of answer pass through here, so that callers get only lists without a "problem".
    if (answer.contains("problem")) throw Failure{Failure::General, answer["problem"].toString()};
    return answer;
}

// Shows the transfers of another process until they have ended. Returns the last lists that it has sent, or an empty
// object if the process is gone.
QJsonObject watchOther(const QString& account, QJsonObject lists) {
    catchInterruptions();
    // Also ends when the process is gone: ask() then returns an empty object, which has no
    // unfinished transfers.
    while (!tasklist::unfinished(lists).isEmpty()) {
        terminal::showStatus(tasklist::unfinished(lists));
        NetClient::pause(Workplace::LookEveryMs);
        // Leaves the loop instead of throwing at once, because the status lines have to be cleared
        // first. The interruption ends only the watching; the other process isn't told of it.
        if (isInterrupted()) break;
        lists = Workplace::ask(account, {});
        if (lists.contains("problem")) break;
    }
    terminal::showStatus({});
    if (isInterrupted()) throw Failure{Failure::Interrupted, "The transfers go on."};
    if (lists.contains("problem")) throw Failure{Failure::General, lists["problem"].toString()};
    return lists;
}

// Returns the damaged databases that the library has put aside. It has made new ones, in which transfers may be
// missing.
QFileInfoList damagedLists() {
    return QDir(ownFolder(DbBase::dataFolder())).entryInfoList({"*.db.damaged-*"}, QDir::Files);
}

void showTransfers(const Options& options, const QStringList&) {
    std::optional<Transfers> own;
    QJsonObject lists = askForTransfers(options, {"tasks"}, own);
    // Shows the state before anything goes on. The checks at the end use later lists if this
    // process has transferred or watched.
    showLists(lists);
    if (own) {
        own->goOn();
        own->follow();
        lists = own->command({"tasks"});
    } else if (terminal::isInteractive()) {
        // Without a terminal nobody is watching, so this step is left out and the checks below
        // judge the first answer, even if transfers are still running.
        lists = watchOther(accountOf(options), lists);
    }
    // The checks go from the most specific to the least, and the first that applies ends the
    // command. A missing value counts as 0 and passes this one. With 1 the text says "1 transfer
    // is" and "it", with 3 "3 transfers are" and "them".
    if (const int paused = lists[Transfers::OnlyPaused].toInt()) {
        const bool isOne = paused == 1;
        throw Failure{Failure::General, QStringLiteral("%1 paused; %2 goes on with %3.")
                                            .arg(isOne ? "1 transfer is" : QString("%1 transfers are").arg(paused),
                                                 quotedCommand("start"), isOne ? "it" : "them")};
    }
    // A missing value counts as false. So if the other process vanished and watchOther() returned
    // an empty object, this reports a failure rather than success.
    if (!lists[Transfers::HasAllArrived].toBool())
        throw Failure{Failure::General, "Not everything has arrived.", tasklist::advice(lists)};
    // Reached only if everything on the list has arrived. That doesn't prove much when the list
    // itself has lost entries, so damaged databases still make the command fail until "clear"
    // removes them.
    if (!damagedLists().isEmpty())
        throw Failure{
            Failure::General,
            "The list of transfers was damaged, and some may be missing. Put or get again what hasn't arrived; " +
                quotedCommand("clear") + " ends this message."};
}

auto commandTransfers(const char* verb) {
    // Keeps only the pointer, so `verb` must outlive the function, as the literals in the table
    // do. It is compared as a QLatin1String because == on two plain pointers would compare
    // addresses, not text.
    return [verb](const Options& options, const QStringList& names) {
        std::optional<Transfers> own;
        const QJsonObject answer = askForTransfers(options, QStringList(verb) + names, own);
        showLists(answer);
        // Only clearing the whole list removes the damaged databases, and with them the message of
        // "tasks". After "clear 2" they stay.
        if (verb == QLatin1String("clear") && (names.isEmpty() || names == QStringList("all")))
            for (const QFileInfo& list : damagedLists()) QFile::remove(list.filePath());
        // Another process carries out "start" by itself. If the tasks were loaded here, this
        // process has to stay and transfer them; the other verbs are done once the lists are
        // shown.
        if (!own || verb != QLatin1String("start")) return;
        own->goOn();
        own->follow();
    };
}

}  // namespace

const QVector<Command>& allCommands() {
    // Made at the first call and never changed, so the pointers that findCommand() returns stay
    // valid. The second column isn't just help: takes() counts its words, so its spaces, brackets
    // and dots decide which calls are accepted.
    static const QVector<Command> all{
        {"login", "", "log in and show the account", Command::Login, showLogin},
        {"spaces", "", "show the account's spaces and how full the disk is", Command::Login, showSpaces},
        {"ls", "[PATH]", "list a folder of the cloud", Command::Login, list},
        {"put", "PATH... [FOLDER]", "upload files and folders into a folder of the cloud", Command::Login, put},
        {"get", "PATH... [FOLDER]", "download files and folders into a folder here", Command::Login, get},
        {"tasks", "", "show what is on its way, and go on with it", Command::Settings, showTransfers},
        {"pause", "[TASK]...", "keep transfers from going on: by number or by name, else all", Command::Settings,
         commandTransfers("pause")},
        {"start", "[TASK]...", "go on with what was paused or has failed", Command::Settings,
         commandTransfers("start")},
        {"stop", "[TASK]...", "give transfers up", Command::Settings, commandTransfers("stop")},
        {"clear", "[TASK]...", "take what has ended or failed off the list", Command::Settings,
         commandTransfers("clear")},
        {"mkdir", "FOLDER", "make a folder in the cloud, with those above it", Command::Login, makeFolder},
        {"mv", "PATH TARGET", "move into a folder of the cloud, or to a new name", Command::Login, move},
        {"cp", "PATH FOLDER", "copy inside the cloud; \"family:NAME:/FOLDER\" is in another space", Command::Login,
         copy},
        {"rm", "PATH", "put a file or a folder into the cloud's recycle bin", Command::Login, throwAway},
        {"versions", "PATH", "list the versions of a file, the current one first", Command::Login, showVersions},
        {"restore", "PATH VERSION", "make one of them the current one", Command::Login, restoreVersion},
        {"sync", "[now]", "show how far the sync folder is; \"now\" lets it begin at once", Command::Login, showSync},
        {"web", "PAGE", "print the address of a page, signed in: home, recycle or password", Command::Login,
         showWebPage},
        {"sendlog", "", "send this program's log to the service", Command::Login, sendLog},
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
    // Without SkipEmptyParts, an empty pattern would yield one empty word, and commands such as
    // "login" would demand an argument.
    const QStringList words = QString(arguments).split(' ', Qt::SkipEmptyParts);
    const int optional = words.filter("[").size();
    // "PATH... [FOLDER]" has two words, one of them optional, and is open: it takes one argument
    // or more. "[TASK]..." takes any number, even none, "[now]" none or one, and "PATH TARGET"
    // exactly two.
    const bool isOpen = !words.filter("...").isEmpty();
    return argumentCount >= words.size() - optional && (isOpen || argumentCount <= words.size());
}
