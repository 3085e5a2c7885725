#include "game.h"

#include <signal.h>
#include <unistd.h>

#include <QCryptographicHash>
#include <QDir>
#include <QJsonArray>
#include <QJsonDocument>
#include <QTime>
#include <thread>

#include "base/mapped.h"
#include "failure.h"
#include "files.h"
#include "slowdown.h"
#include "trouble.h"

// The last three names are shorter than a phone number. The second one is the first one without the service's domain, and
// differs from the third one only in upper and lower case.
static const QStringList Accounts{Cloud::Account, "li@m.test", "li", "Li"};
static const QString Box = "box";  // a folder at the service that some uploads go into
static constexpr int DiskFull = 9513;

struct Game::Action {
    const char* name;
    int weight;
    std::function<void(Game&)> take;
};
const Game::Action Game::Actions[] = {
    {"upload", 12, [](Game& game) { game.upload(false); }},
    {"upload to two", 3, &Game::uploadToTwo},
    {"download", 12, &Game::download},
    {"open", 3, &Game::openAndEdit},
    {"pause", 12, [](Game& game) { game.clickOne(Pause); }},
    {"start", 12, [](Game& game) { game.clickOne(Start); }},
    {"stop", 3, [](Game& game) { game.clickOne(Stop); }},
    {"pause all", 4, [](Game& game) { game.clickAll(PauseAll); }},
    {"start all", 4, [](Game& game) { game.clickAll(StartAll); }},
    {"stop all", 1, [](Game& game) { game.clickAll(StopAll); }},
    {"clear", 2, &Game::clearFinished},
    {"clear one", 5, &Game::clearOne},
    {"login", 5, &Game::changeAccount},
    {"kill", 3, &Game::kill},
    {"change", 5, &Game::changeFile},
    {"remove", 2, &Game::removeFile},
    {"rename", 2, &Game::renameFile},
    {"trouble", 10, &Game::trouble},
    {"disk", 5, &Game::fillDisk},
    {"sync folder", 4, &Game::syncFolder},
    {"backup disk", 3, &Game::backupDisk},
    {"wait", 15, &Game::wait},
    {"ask again", 8, &Game::askAgain},
    {"stop unsent", 2, &Game::stopUnsent},
    {"edit unconfirmed", 1, &Game::editUnconfirmed},
    {"day by day", 3, &Game::transferDaily},
    {"meanwhile", 3, &Game::logInMeanwhile},
};

static Cloud& withAccounts(Cloud& service) {
    for (const QString& account : Accounts.mid(1)) service.addAccount(account, Cloud::Password);
    return service;
}

Game::Game(const QString& folder, SmallDisk& disk, quint64 seed)
    : m_folder(folder),
      m_seed(seed),
      m_random(seed),
      m_service({folder + "/service"}),
      m_disk(disk),
      m_player(folder),
      m_shelves(withAccounts(m_service), Accounts) {
    QJsonObject settings = m_service.clientSettings();
    settings["mailDomain"] = "m.test";
    writeText("service.json", QJsonDocument(settings).toJson());
}

QString Game::playRound(int number) {
    note(QString("round %1").arg(number));
    m_random = Random(m_seed * 1'000'003 + quint64(number));
    m_counts.clear();
    if (!m_player.isRunning()) m_player.start();
    const QString log = QString("log.%1").arg(number);
    ask("log", {{"path", m_folder + '/' + log}});
    for (const QString& old : QDir(m_folder).entryList({"log.*"}, QDir::Files))
        if (old != log) QFile::remove(old);
    for (Shelves::Shelf& shelf : m_shelves.all()) {
        shelf.drive.makeFolder(Box);
        shelf.expected.want({}, {{Box.toStdString() + '/', ""}});
    }
    logIn(m_random.below(Accounts.size()));

    int sum = 0;
    for (const Action& action : Actions) sum += action.weight;
    for (int left = m_random.between(5, 50); left > 0; --left) {
        int at = m_random.below(sum);
        const Action* action = Actions;
        for (; at >= action->weight; ++action) at -= action->weight;
        m_counts[action->name]++;
        action->take(*this);
    }
    makePeace();
    judge();
    cleanUp();
    const QJsonObject state = ask("examine");
    judgeProcess(state["threads"].toInt(), state["kib"].toInt());
    QStringList counts;
    for (auto count = m_counts.cbegin(); count != m_counts.cend(); ++count)
        counts << QString("%1 %2").arg(count.value()).arg(count.key());
    return QString("%1; %2 threads, %3 MB")
        .arg(counts.join(", "))
        .arg(state["threads"].toInt())
        .arg(state["kib"].toInt() / 1024);
}

void Game::end() { m_player.end(); }

// ---- what the user does ----

QStringList Game::drawItems(bool withFolders, bool isHuge,
                            const std::function<void(const QString&, qint64, quint64)>& make) {
    QStringList names;
    for (int left = isHuge || m_random.percent(70) ? 1 : m_random.between(2, 12); left > 0; --left) {
        names << madeUpName(m_random, m_number * 100 + left);
        if (const QString twin = twinOf(m_random, names.last()); !isHuge && !twin.isEmpty() && m_random.percent(5))
            names << twin;
    }
    MadeUpItem latest{{}, 0, 0};
    const auto place = [&](MadeUpItem item) {
        if (item.size > 0 && latest.size > 0 && m_random.percent(5))  // the same content as the file before it
            item = {item.path, latest.size, latest.seed};
        if (item.size > 0) latest = item;
        make(item.path, item.size, item.seed);
    };
    for (const QString& name : qAsConst(names)) {
        if (!withFolders || (!isHuge && m_random.percent(50))) {
            place({name, madeUpSize(m_random), m_random.number()});
            continue;
        }
        make(name + '/', -1, 0);
        for (const MadeUpItem& item : madeUpFolder(m_random, isHuge || m_random.percent(2)))
            place({name + '/' + item.path, item.size, item.seed});
    }
    return names;
}

void Game::upload(bool isHuge) {
    Wish& wish = newWish(UploadList);
    // The classic tree is too slow for a huge folder, so upload this to the personal disk instead.
    if (isHuge && wish.space->entry == ClassicEntry) wish.space = &Spaces.first();
    const QString local = folder(wish);
    QDir().mkpath(local);
    wish.names = drawItems(true, isHuge, [&](const QString& path, qint64 size, quint64 seed) {
        if (size < 0)
            QDir().mkpath(local + path);
        else
            writeFile(local + path, size, seed);
    });
    if (m_random.percent(1)) {  // a file of 1 GiB, nearly all of it a hole
        wish.names << madeUpName(m_random, m_number * 100);
        writeFile(local + wish.names.last(), 1_GiB + m_random.below(1000), m_random.number());
    }
    const bool isBoxed = m_random.percent(30);
    wish.place = isBoxed ? Box.toStdString() + '/' : std::string();
    const FileTree tree = localTree(local);
    for (const auto& [path, content] : tree) wish.inside << QString::fromStdString(path);
    expectedOf(wish).want(wish.place, tree);
    if (!isHuge) takeNames(wish, tree);
    if (m_random.percent(15)) makeKnown(wish);

    note(QString("upload %1 to %2%3").arg(wish.names.join(", "), shelfOf(wish).name, isBoxed ? ", into the box" : ""),
         &wish);
    request(wish, "upload", uploadOf(wish, wish.names, QString::number(wish.number)));
}

// Uploads the same files to two spaces. The user doesn't change them afterwards, so both must get the same versions.
void Game::uploadToTwo() {
    upload(false);
    Wish& first = *m_wishes.back();
    if (first.hasNamesakes) return;
    Wish& second = newWish(UploadList);
    if (&shelfOf(second) == &shelfOf(first)) second.space = first.space->type == FamilySpace ? &Spaces[0] : &Spaces[2];
    first.isLeftAlone = second.isLeftAlone = true;
    second.source = first.source = first.number;
    second.names = first.names;
    second.inside = first.inside;
    expectedOf(second).want({}, localTree(folder(first)));
    note(QString("upload the same to %1").arg(shelfOf(second).name), &second);
    request(second, "upload", uploadOf(second, second.names, QString::number(second.number)));
}

void Game::download() {
    Wish& wish = newWish(DownloadList);
    Drive& drive = shelfOf(wish).drive;
    drive.makeFolder(store(wish).chopped(1));
    wish.names = drawItems(true, false, [&](const QString& path, qint64 size, quint64 seed) {
        if (size < 0)
            drive.makeFolder(store(wish) + path.chopped(1));
        else
            drive.put(store(wish) + path, size, seed);
    });
    wish.place = std::to_string(wish.number) + '/';
    FileTree there, wanted;
    const std::string prefix = store(wish).toStdString();
    for (const auto& [path, content] : drive.tree()) {
        if (path.compare(0, prefix.size(), prefix) != 0) continue;
        there[path] = content;
        if (const std::string inside = path.substr(prefix.size()); !inside.empty()) {
            wanted[inside] = content;
            wish.inside << QString::fromStdString(inside);
        }
    }
    shelfOf(wish).expected.want({}, there);
    m_local.want(wish.place, wanted);

    QDir().mkpath(folder(wish));
    m_local.want({}, {{wish.place, ""}});
    takeNames(wish, wanted);
    if (m_random.percent(4)) layTrap(wish, wish.names[0]);
    note(QString("download %1 from %2").arg(wish.names.join(", "), shelfOf(wish).name), &wish);
    const QStringList paths = mapped<QStringList>(wish.names, [&](const QString& name) { return store(wish) + name; });
    request(wish, "download", downloadOf(wish, paths, QString::number(wish.number)));
}

QJsonObject Game::downloadOf(const Wish& wish, const QStringList& paths, const QString& batch) {
    const Shelves::Shelf& shelf = shelfOf(wish);
    QJsonObject download = command(*wish.space);
    download["items"] = mapped<QJsonArray>(paths, [&](const QString& path) {
        return QJsonValue(itemOf(shelf, m_shelves.serverPath(*wish.space, shelf.drive, path), path));
    });
    download["dir"] = folder(wish).chopped(1);
    download["batch"] = batch;
    return download;
}

// Describes an item as the host's pages do in their requests.
QJsonObject Game::itemOf(const Shelves::Shelf& shelf, const QString& serverPath, const QString& path) {
    const Drive& drive = shelf.drive;
    const FileTree all = drive.tree();
    const bool isFolder = all.count(path.toStdString() + '/') > 0;
    QJsonObject item{
        {"sid", drive.id(path)}, {"path", serverPath}, {"name", path.section('/', -1)}, {"isFolder", isFolder}};
    if (isFolder) return item;
    item["size"] = std::atof(all.at(path.toStdString()).c_str());
    item["md5"] = QString(QCryptographicHash::hash(drive.read(path), QCryptographicHash::Md5).toHex().toUpper());
    return item;
}

QJsonObject Game::command(const Space& space) {
    const bool isSafe = space.type == SafeBoxSpace;
    return {{"account", accountName(m_account)},
            {"entry", space.entry},
            {"space", space.type},
            {"spaceId", m_shelves.spaceId(space)},
            {"session", isSafe ? m_service.openSafeBox(accountName(m_account)) : QString()}};
}

QJsonObject Game::uploadOf(const Wish& wish, const QStringList& names, const QString& batch) {
    const Space& space = *wish.space;
    const Drive& drive = shelfOf(wish).drive;
    const QString target = QString::fromStdString(wish.place.substr(0, wish.place.find('/')));
    QJsonObject upload = command(space);
    upload["paths"] = mapped<QJsonArray>(names, [&](const QString& name) { return QJsonValue(folder(wish) + name); });
    upload["batch"] = batch;
    const bool isTopOfShared =
        target.isEmpty() && (space.type == GroupSpace || (space.isShared() && space.entry == DiskEntry));
    upload["folder"] = isTopOfShared ? m_shelves.spaceId(space) : drive.id(target);
    upload["serverPath"] = m_shelves.serverPath(space, drive, target);
    return upload;
}

void Game::request(const Wish& wish, const QString& what, QJsonObject command) {
    if (!m_random.percent(4)) {
        const int code = ask(what, command)["code"].toInt();
        const Entry entry = wish.space->entry;
        // isAtOnce: the library may send requests to the service before this call returns. If one fails, so does the
        // call. For example, an upload to a group first creates a post at the service.
        const bool isAtOnce = entry == ClassicEntry || (entry == MountedEntry && wish.list == DownloadList) ||
                              (wish.space->type == GroupSpace && wish.list == UploadList);
        if ((code != 0 && isAtOnce) || (code == DiskFull && m_isDiskFull))
            for (const QString& name : wish.names) mayMiss(wish, name);
        else if (code != 0)
            throw Failure{QString("an %1 is refused with %2").arg(what).arg(code)};
        return;
    }
    command["do"] = what;
    m_player.send(command);
    std::this_thread::sleep_for(std::chrono::milliseconds(m_random.below(40)));
    kill();  // perhaps before the request is accepted
    for (const QString& name : wish.names) mayMiss(wish, name);
}

void Game::clickOne(Operation click) {
    Wish* const wish = anyWish();
    if (!wish || (click == Stop && wish->isLeftAlone)) return;
    const bool isChild = m_random.percent(25);
    QString name = m_random.of(isChild ? wish->inside : wish->names);
    if (name.endsWith('/')) name.chop(1);
    if (click == Stop) mayMiss(*wish, name);
    wish->isTouched |= click == Stop && name.contains('/');
    note(QString("%1 %2").arg(click == Pause ? "pause" : click == Start ? "start" : "stop", name), wish);
    ask("click", {{"type", wish->list},
                  {"entry", wish->space->entry},
                  {"operation", click},
                  {"paths", QJsonArray{folder(*wish) + name}},
                  {"isHurried", m_random.percent(30)}});
    if (click == Stop && m_random.percent(20)) kill();  // perhaps before all threads have noticed the stop
}

void Game::clickAll(Operation click) {
    const ListType list = m_random.percent(50) ? UploadList : DownloadList;
    const Entry page = m_random.percent(80) ? DiskEntry : ClassicEntry;
    const QString text = QString("%1 all %2%3")
                             .arg(click == PauseAll   ? "pause"
                                  : click == StartAll ? "start"
                                                      : "stop",
                                  page == ClassicEntry ? "classic " : "", list == UploadList ? "uploads" : "downloads");
    note(text);
    for (const auto& wish : m_wishes) {
        const bool isOnPage = (wish->space->entry == ClassicEntry) == (page == ClassicEntry);
        if (wish->account != m_account || wish->list != list || !isOnPage) continue;
        wish->history << text;
        if (click != StopAll) continue;
        for (const QString& name : wish->names) mayMiss(*wish, name);
    }
    // The game waits for the end of "stop all", because this could also stop what is requested next.
    const bool isHurried = m_random.percent(30) && click != StopAll;
    ask("click", {{"type", list}, {"entry", page}, {"operation", click}, {"isHurried", isHurried}});
    if (!isHurried && (click == StopAll || (click == PauseAll && m_random.percent(30))))
        awaitObedience(list, page, click);
}

// Clears the lists of finished transfers. This also clears uploads of folders in which every file has failed. Then
// nobody can start them again, so these folders may be missing at the service.
void Game::clearFinished() {
    const QJsonArray before = ask("unfinished")["tasks"].toArray();
    note("clear what is finished");
    for (const Entry page : {DiskEntry, ClassicEntry})
        ask("click", {{"type", FinishedList}, {"entry", page}, {"operation", StopAll}});
    const QJsonArray after = ask("unfinished")["tasks"].toArray();
    for (const QJsonValue& task : before) {
        const auto isSame = [&task](const QJsonValue& other) { return other["lsid"] == task["lsid"]; };
        if (std::any_of(after.begin(), after.end(), isSame)) continue;
        const QString name = task["name"].toString();
        for (const auto& wish : m_wishes)
            if (wish->list == UploadList && wish->names.contains(name)) mayMiss(*wish, name);
    }
}

// Removes a file from a folder's list of finished files. If the user's page is out of date, the file may be on its way
// again. Then its transfer must go on.
void Game::clearOne() {
    Wish* const wish = anyWish();
    if (!wish) return;
    QString name = m_random.of(wish->inside);
    if (name.endsWith('/')) name.chop(1);
    if (!name.contains('/')) return;
    note("clear " + name, wish);
    ask("click", {{"type", FinishedList},
                  {"isOldPage", m_random.percent(30)},
                  {"entry", wish->space->entry},
                  {"isUpload", wish->list == UploadList},
                  {"operation", Stop},
                  {"paths", QJsonArray{folder(*wish) + name}}});
}

void Game::changeAccount() {
    const bool isHurried = m_random.percent(50);  // a user logs in although nobody has logged out
    if (isHurried) upload(false);                 // must go on to the former user's cloud
    note(isHurried ? "another login" : "log out");
    if (!isHurried) logOut();
    logIn(m_random.below(Accounts.size()));
}
void Game::logOut() {
    for (int tries = 1; ask("logout")["code"].toInt() != 0; ++tries)
        if (tries == Slowdown) throw Failure{"the logout gives up"};
}

// ---- what happens to the transfers ----

void Game::kill() {
    constexpr int MsForRows = 5000;
    note("kill");
    m_player.mustRun("kill");
    m_player.kill();
    m_firstKib = 0;
    // While the local disk is full, and for some seconds after, rows may be missing. Then the restarted library doesn't
    // know which files it has uploaded and which folders it has created, and may upload or create them again.
    const bool lacksRows = m_isDiskFull || (m_sinceRoom.isValid() && !m_sinceRoom.hasExpired(MsForRows));
    for (const auto& wish : m_wishes) {
        if (!lacksRows || wish->list != UploadList) continue;
        wish->hasNamesakes = true;
        expectedOf(*wish).allowCopies();
        for (const QString& name : wish->names)
            expectedOf(*wish).mayBeDoubled(namesOf(wish->place + name.toStdString()));
    }
    // fillDisk() fills a real disk, or limits the size of the process's files. A new process has no such limit.
    m_isDiskFull = m_isDiskFull && m_disk.isReal();
    // Tasks that have no rows yet are lost with the process. They may belong to any account.
    for (const auto& wish : m_wishes) {
        if (wish->isWritten) continue;
        for (const QString& name : wish->names) mayMiss(*wish, name);
    }
    m_player.start();
    ask("log", {{"path", QString("%1/log.killed%2").arg(m_folder).arg(m_random.below(1'000'000))}});
    logIn(m_account);
}

void Game::changeFile() {
    Wish* const wish = anyWish(true);
    if (!wish) return;
    const QString name = m_random.of(wish->inside);
    const qint64 size = madeUpSize(m_random);
    const quint64 seed = m_random.number();
    if (name.endsWith('/')) return;
    note("change " + name, wish);
    wish->isTouched |= name.contains('/');
    if (wish->list == UploadList) {
        const QString path = folder(*wish) + name;
        if (!QFile::exists(path)) return;
        writeFile(path, size, seed);
        // After a kill or a login, the library may not know which file the new version replaces. Then both stay.
        for (const std::string& either : namesOf(wish->place + name.toStdString()))
            expectedOf(*wish).allow(either, localContent(path));
        return;
    }
    auto& [title, drive, expected] = shelfOf(*wish);
    const QString path = store(*wish) + name;
    if (!drive.has(path)) return;
    drive.put(path, size, seed);
    const std::string content = drive.tree().at(path.toStdString());
    expected.allow(path.toStdString(), content);
    // If the library was killed before it had stored that the download is finished, it takes the local file for the
    // user's own, and puts the new version beside it.
    for (const std::string& either : namesOf(wish->place + name.toStdString(), " ")) m_local.allow(either, content);
    // To download a changed file from the safe box, the classic tree must know the file's folder. The request for a
    // single file doesn't name it, so the download may fail.
    const Space& space = *wish->space;
    if (space.entry == ClassicEntry && space.type == SafeBoxSpace && !name.contains('/')) mayMiss(*wish, name);
}

void Game::removeFile() {
    Wish* const wish = anyWish(true);
    if (!wish) return;
    QString name = m_random.of(wish->inside);
    if (name.endsWith('/')) name.chop(1);
    note("remove " + name, wish);
    wish->isTouched = true;
    mayMiss(*wish, name);
    if (wish->list == UploadList) {
        const QString path = folder(*wish) + name;
        QFileInfo(path).isDir() ? QDir(path).removeRecursively() : QFile::remove(path);
        return;
    }
    const QString path = store(*wish) + name;
    shelfOf(*wish).expected.mayMiss(path.toStdString());
    shelfOf(*wish).drive.remove(path);
}

void Game::renameFile() {
    Wish* const wish = anyWish(true);
    if (!wish || wish->list != UploadList) return;
    const QString name = m_random.of(wish->inside), fresh = name + "2";
    // Only rename files in a requested folder. If the requested item itself were renamed, the upload couldn't find it.
    if (name.endsWith('/') || !name.contains('/')) return;
    note("rename " + name, wish);
    wish->isTouched = true;
    const QString local = folder(*wish);
    if (!QFile::rename(local + name, local + fresh)) return;
    expectedOf(*wish).mayMiss(wish->place + name.toStdString());
    expectedOf(*wish).allow(wish->place + fresh.toStdString(), localContent(local + fresh));
}

void Game::trouble() {
    if (m_random.percent(20)) {
        note("the service is well again");
        m_service.clearFaults();
        return;
    }
    const TroubleKind& trouble = makeTrouble(m_service, m_random);
    note(QString("the service ") + trouble.name);
    if (!trouble.makesCopies) return;
    // If the service carries out a request twice, a second file appears only on the mounted drive.
    for (const Space& space : Spaces)
        for (const QString& account : Accounts)
            if (space.entry == MountedEntry) m_shelves.of(space, account).expected.allowCopies();
}

static companion::Manner badManner(int kind) {
    using companion::Manner;
    static const QVector<Manner> manners{{"", Manner::IsSilent},
                                         {"", Manner::Dies},
                                         {"", Manner::Says, "nonsense"},
                                         {"updateAccount", Manner::Says, "{}", 1 << 30},
                                         {"", Manner::Says, "{}", {}, 3000}};
    return manners[kind % manners.size()];
}

void Game::syncFolder() {
    if (!m_syncFolder) {
        note("the sync folder comes");
        m_syncFolder = std::make_unique<companion::Program>("syncDisk.exe");
    } else if (m_random.percent(50)) {
        const int kind = m_random.below(5);
        note(QString("the sync folder misbehaves in way %1").arg(kind));
        m_syncFolder->meet(badManner(kind));
    } else {
        const bool isKilled = m_random.percent(50);
        note(isKilled ? "the sync folder is killed" : "the sync folder goes");
        if (isKilled) m_syncFolder->kill();
        m_syncFolder.reset();
    }
}

// The library finds the backup disk's process by name. If several soak tests run at a time, it could find that of
// another test. So only a test with its own process namespace, where its process id is 1, uses a backup disk.
void Game::backupDisk() {
    const bool isAlone = getpid() == 1;
    const int kind = m_random.below(10);
    if (!isAlone) return;
    const qint64 process = m_backupDisk ? m_backupDisk->process() : 0;
    if (process == 0) {
        startBackupDisk();
    } else if (kind < 5) {
        note(QString("the backup disk misbehaves in way %1").arg(kind));
        m_backupDisk->meet(badManner(kind));
    } else {
        note("the backup disk is killed");
        ::kill(pid_t(process), SIGKILL);
    }
}
void Game::startBackupDisk() {
    note("the backup disk is started");
    ask("back up");
    m_backupDisk = companion::Remote::published(companion::BackupDisk);
}

void Game::fillDisk() {
    const bool isFull = m_random.percent(60);
    note(isFull ? "the disk is full" : "the disk has room");
    leaveRoom();  // the local disk may still be full from an earlier call
    m_isDiskFull = isFull;
    if (!isFull) return;
    const int room = m_random.below(m_random.percent(30) ? 64 << 10 : 8 << 20);
    m_disk.isReal() ? m_disk.leaveRoom(room) : m_player.limitFiles(room);
}

void Game::wait() {
    std::this_thread::sleep_for(std::chrono::milliseconds(m_random.below(m_random.percent(20) ? 2000 : 200)));
}

// ---- helpers ----

void Game::leaveRoom() {
    if (m_isDiskFull) m_sinceRoom.start();
    m_isDiskFull = false;
    m_disk.isReal() ? m_disk.leaveRoom() : m_player.limitFiles(-1);
}

const Space& Game::anySpace() {
    int at = m_random.below(100);
    const Space* space = Spaces.begin();
    for (; at >= space->share; ++space) at -= space->share;
    return *space;
}

QString Game::accountName(int account) { return Accounts[account]; }
int Game::accountAfter(int account) { return (account + 1) % Accounts.size(); }

void Game::logIn(int account) {
    note("log in " + Accounts[account]);
    m_account = account;
    const QJsonObject answer = m_player.ask(loginOf(account));
    if (answer["code"].toInt() != 0) throw Failure{"the login fails: " + answer["text"].toString()};
}

QJsonObject Game::loginOf(int account) {
    return {{"do", "login"},
            {"account", Accounts[account]},
            {"password", Cloud::Password},
            {"pauseMs", m_random.percent(50) ? m_random.below(500) : 0},
            {"session", m_service.openSafeBox(Accounts[account])}};
}

QJsonObject Game::ask(const QString& what, QJsonObject command) {
    command["do"] = what;
    return m_player.ask(command);
}

Game::Wish* Game::anyWish(bool isToChange) {
    std::vector<Wish*> own;
    for (const auto& wish : m_wishes)
        if (wish->account == m_account && !(isToChange && (wish->isLeftAlone || wish->hasNamesakes)))
            own.push_back(wish.get());
    return own.empty() ? nullptr : m_random.of(own);
}

Game::Wish& Game::newWish(ListType list) {
    m_wishes.push_back(std::make_unique<Wish>());
    Wish& wish = *m_wishes.back();
    wish.number = ++m_number;
    wish.account = m_account;
    wish.list = list;
    wish.space = &anySpace();
    wish.isWritten = !m_isDiskFull;
    return wish;
}

Expected& Game::expectedOf(const Wish& wish) { return wish.list == DownloadList ? m_local : shelfOf(wish).expected; }

void Game::mayMiss(const Wish& wish, const QString& name) {
    const std::string path = wish.place + name.toStdString();
    // If a downloaded folder has files, the classic tree only creates it when the first one arrives. So if the files
    // may be missing, their folder may be, too.
    const bool comesWithFiles = wish.list == DownloadList && wish.space->entry == ClassicEntry;
    comesWithFiles ? expectedOf(wish).mayMissWithFolders(path) : expectedOf(wish).mayMiss(path);
}

Game::OnTheWay Game::onTheWay(Entry entry, const QString& part) {
    OnTheWay found;
    found.all = ask("unfinished", {{"withChildren", true}});
    for (const QJsonValue& task : found.all["tasks"].toArray()) {
        const QString place = task["place"].toString();
        if (place.isEmpty() ? task["entry"] != entry : !place.contains(part)) continue;
        if (task["isHeld"].toBool())
            found.held.append(place);
        else
            found.moving << place + task["name"].toString();
    }
    return found;
}

QString Game::folder(const Wish& wish) const {
    return wish.list == UploadList ? QString("%1/up/%2/").arg(m_folder).arg(wish.source ? wish.source : wish.number)
                                   : QString("%1/down/%2/").arg(m_disk.path()).arg(wish.number);
}

QString Game::store(const Wish& wish) { return QString("store %1/").arg(wish.number); }

void Game::note(const QString& text, Wish* wish) {
    QFile history("history");
    if (history.open(QFile::Append))
        history.write(QTime::currentTime().toString("HH:mm:ss.zzz ").toUtf8() + text.toUtf8() + '\n');
    if (wish) wish->history << text;
}
