// Users log in and out in the middle of requests and clicks. When a user logs in again, their tasks must go on by
// themselves, except those that they have paused. No other user may get the files. On the classic tree, a logout pauses
// what runs, so the game starts that again.
#include <QDir>
#include <QDirIterator>
#include <QElapsedTimer>
#include <thread>

#include "cache/taskcodes.h"
#include "failure.h"
#include "files.h"
#include "game.h"

// Makes files for a wish of its own, sends a request or click to the player while users log in and
// out around it, and checks what has arrived. play() draws one of three scenes. In them, fill()
// makes the files and remembers them in Order::files, disturb() runs the call in the background of
// the logins, and judge(), judgeRefusal() or mustShow() compares the result. leave() comes last,
// because it accepts whatever is there by then. All draws use the game's own generator, so adding
// or moving one changes what a seed plays.
class Game::Meanwhile {
public:
    explicit Meanwhile(Game& game) : m_game(game), m_random(game.m_random), m_person(game.m_account) {}
    void play();

private:
    struct Order {
        std::unique_ptr<Wish> wish;  // not in Game::m_wishes, so that no other action touches it
        // What must arrive, with paths relative to the wish's target folder. arrived() uses the
        // same form, so both can be compared directly.
        FileTree files;
    };

    // ---- what the user does ----
    Order fill(const QVector<MadeUpItem>& items, std::optional<ListType> list = {});
    QVector<MadeUpItem> manyThings();
    QVector<MadeUpItem> largeFiles();
    QJsonObject requestFor(const Order& order);
    void ask(const Order& order);
    void playRequest();
    void playOpening();
    void playClick();
    QJsonObject click(const Order& order, Operation click);
    void start(const Order& order, const QString& part);

    // ---- logins and logouts in between ----
    QJsonObject disturb(const QJsonObject& call);  // sends `call` during logins and logouts; returns its answer
    QVector<QJsonObject> comingsAndGoings();
    // Microseconds give many different moments even to a short pause: pause(10) draws from 0 to
    // 9,999 µs.
    void pause(int longestMs) {
        std::this_thread::sleep_for(std::chrono::microseconds(m_random.below(longestMs * 1000)));
    }

    // ---- checks ----
    QJsonArray awaitEnd(const Order& order) { return awaitEnd(order, m_game.folder(*order.wish)); }
    QJsonArray awaitEnd(const Order& order, const QString& part);  // returns the paths of paused and failed tasks
    void awaitTidiness(const Order& order);  // waits until stopped downloads have deleted their partial files
    void judge(const Order& order, bool mayMiss = false);
    void judgeRefusal(const Order& order, int code);
    FileTree arrived(const Order& order);
    void leave(const Order& order);
    [[noreturn]] void fail(const Order& order, const QString& what);

    Game& m_game;
    Random& m_random;
    // Taken once, so that it still names the owner of the files while a step of disturb() has
    // logged in somebody else.
    const int m_person;
    // disturb() replaces these, so judgeRefusal() has to run before the next disturb().
    QStringList m_lost;  // ids or local paths, from reports of failed transfers
};

// Waits for silence and takes back faults and the full disk first. Otherwise a transfer could fail
// for one of these reasons, and the checks would blame the logins.
void Game::logInMeanwhile() {
    ask("quiet");
    m_service.clearFaults();
    leaveRoom();
    logIn(m_account);  // requests of the classic tree that a full disk has interrupted go on with the next login
    Meanwhile(*this).play();
}

// Of the ten values, 0 to 6 play a request, 7 an opening, and 8 and 9 a click.
void Game::Meanwhile::play() {
    const int kind = m_random.below(10);
    kind < 7 ? playRequest() : kind < 8 ? playOpening() : playClick();
}

// ---- what the user does ----

QVector<MadeUpItem> Game::Meanwhile::manyThings() {
    // A path with a slash at its end and the size -1 stand for a folder, and fill() relies on
    // both. The limit of 100,000 bytes for files in folders leaves the -1 of nested folders as it
    // is.
    QVector<MadeUpItem> items;
    const bool areFolders = m_random.percent(40);
    for (int left = areFolders ? m_random.between(1, 6) : m_random.between(1, 600); left > 0; --left) {
        const QString name = madeUpName(m_random, left);
        if (!areFolders) {
            items.append({name, m_random.below(3000), m_random.number()});
            continue;
        }
        items.append({name + '/', -1, 0});
        for (const MadeUpItem& item : madeUpFolder(m_random, false))
            items.append({name + '/' + item.path, std::min<qint64>(item.size, 100'000), item.seed});
    }
    return items;
}

// Files of 5 to 20 MiB take longer than those of manyThings(), so a pause or another click has a
// better chance to meet them on their way.
QVector<MadeUpItem> Game::Meanwhile::largeFiles() {
    QVector<MadeUpItem> items;
    for (int left = m_random.between(1, 5); left > 0; --left)
        items.append({madeUpName(m_random, left), m_random.between(5 << 20, 20 << 20), m_random.number()});
    return items;
}

// Makes the files at the side where the transfer begins: in the local folder for an upload, on the
// shelf's drive for a download. The list is drawn with the wish unless the caller insists on one.
Game::Meanwhile::Order Game::Meanwhile::fill(const QVector<MadeUpItem>& items, std::optional<ListType> list) {
    Order order{m_game.ownWish(), {}};
    Wish& wish = *order.wish;
    wish.list = list.value_or(wish.list);
    Drive& drive = m_game.shelfOf(wish).drive;
    const bool isUpload = wish.list == UploadList;
    const QString target = QString(isUpload ? "meanwhile %1/" : "%1/").arg(wish.number), store = m_game.store(wish);
    wish.place = target.toStdString();
    drive.makeFolder(isUpload ? target.chopped(1) : store.chopped(1));
    const QString local = m_game.folder(wish);
    QDir().mkpath(local);
    for (const auto& [path, size, seed] : items) {
        // Only the topmost items become names of the wish, because a request for a folder includes
        // its content. "a" has no slash and "f/" has just the one at its end, so both count; "f/a"
        // (one slash, none at the end) and "f/g/" (two slashes) don't.
        if (path.count('/') == path.endsWith('/')) wish.names << (size < 0 ? path.chopped(1) : path);
        if (isUpload)
            size < 0 ? void(QDir().mkpath(local + path)) : writeFile(local + path, size, seed);
        else
            size < 0 ? drive.makeFolder(store + path.chopped(1)) : drive.put(store + path, size, seed);
    }
    // The expected files are read back from where they were just made, so they have the same form
    // as the trees that arrived() reads later. The entry of the target folder itself is dropped on
    // both sides.
    order.files = isUpload ? localTree(local) : treeAt(store.toStdString(), drive.tree());
    order.files.erase(std::string());
    m_game.note(QString("%1 %2 things meanwhile: %3%4")
                    .arg(isUpload ? "upload" : "download")
                    .arg(wish.names.size())
                    .arg(m_game.shelfOf(wish).name, wish.space->entry == ClassicEntry ? " by the classic tree" : ""),
                &wish);
    return order;
}

QJsonObject Game::Meanwhile::requestFor(const Order& order) {
    const Wish& wish = *order.wish;
    const QString batch = QString("meanwhile %1").arg(wish.number);
    const bool isUpload = wish.list == UploadList;
    // A copy, because wish.names must stay relative: click() and judgeRefusal() put the local
    // folder before the same names.
    QStringList names = wish.names;
    if (!isUpload)
        for (QString& name : names) name.prepend(m_game.store(wish));
    QJsonObject request = isUpload ? m_game.uploadOf(wish, names, batch) : m_game.downloadOf(wish, names, batch);
    request["do"] = isUpload ? "upload" : "download";
    return request;
}

// Clicks name tasks by their local paths, for uploads and downloads alike, unlike requestFor(),
// which names downloads by their place at the service.
QJsonObject Game::Meanwhile::click(const Order& order, Operation click) {
    const Wish& wish = *order.wish;
    QJsonArray places;
    for (const QString& name : wish.names) places.append(m_game.folder(wish) + name);
    return {
        {"do", "click"}, {"type", wish.list}, {"entry", wish.space->entry}, {"operation", click}, {"paths", places}};
}

// Waits until nothing moves, then starts what is still paused or failed, at most three times. It
// doesn't wait after the third start and reports nothing itself; the check that the caller makes
// next finds what is still held.
void Game::Meanwhile::start(const Order& order, const QString& part) {
    QJsonObject command = click(order, Start);
    for (int tries = 0; tries < 3; ++tries) {
        const QJsonArray held = awaitEnd(order, part);
        if (held.isEmpty()) return;
        command["paths"] = held;
        m_game.m_player.ask(command);
    }
}

void Game::Meanwhile::ask(const Order& order) {
    if (const int code = m_game.m_player.ask(requestFor(order))["code"].toInt())
        fail(order, QString("refused with %1").arg(code));
}

void Game::Meanwhile::playRequest() {
    std::optional<Order> paused;
    int held = 0;
    if (m_random.percent(30)) {
        paused = fill(largeFiles());
        ask(*paused);
        m_game.m_player.ask(click(*paused, Pause));
        // Small files may be through before the pause takes effect, so the number of tasks that
        // are really held is remembered instead of the number of names.
        held = awaitEnd(*paused).size();  // without files that arrived before the pause
    }
    const Order order = fill(manyThings());
    const int code = disturb(requestFor(order))["code"].toInt();
    m_game.note(QString("it ends with %1").arg(code), order.wish.get());
    // Only the classic tree gets this help. With another entry, judge() must find that the tasks
    // have gone on without a click.
    if (code == 0 && order.wish->space->entry == ClassicEntry) start(order, m_game.folder(*order.wish));
    if (code == 0)
        judge(order);
    else
        judgeRefusal(order, code);
    leave(order);
    if (!paused) return;
    // awaitEnd() returns only when nothing moves. A paused task that had gone on would have
    // arrived by then, and the count would be smaller than before the logins.
    if (awaitEnd(*paused).size() != held) fail(*paused, "it was paused, and has gone on");
    m_game.m_player.ask(click(*paused, Start));
    judge(*paused);
    leave(*paused);
}

void Game::Meanwhile::playOpening() {
    // awaitOpened() recognizes the document by m_number * 100 in its path. fill() takes the next
    // number, so the name must be made with that one: if m_number is 41 now, with 4200.
    const QString name = madeUpName(m_random, (m_game.m_number + 1) * 100) + ".txt";
    const Order order = fill({{name, m_random.between(1, 5 << 20), m_random.number()}}, DownloadList);
    QJsonObject request = requestFor(order);
    request["do"] = "open";
    disturb(request);
    start(order, name);
    // After a logout, the file may have been downloaded but not opened. The next request must open it.
    m_game.mustShow(*order.wish->space, m_game.store(*order.wish) + name, order.files.begin()->second,
                    "another document");
    leave(order);
}

void Game::Meanwhile::playClick() {
    const Order order = fill(m_random.percent(50) ? manyThings() : largeFiles());
    ask(order);
    const Operation kind = m_random.of(QVector<Operation>{Pause, Start, Stop, PauseAll, StartAll, StopAll});
    QJsonObject command = click(order, kind);
    const bool isClearing = (kind == Stop || kind == StopAll) && m_random.percent(50);
    // The list of finished transfers doesn't tell the direction, so the command also carries
    // isUpload.
    if (isClearing) command["type"] = FinishedList;
    command["isUpload"] = order.wish->list == UploadList;
    // This click isn't limited to the paths of the order. It can also stop transfers of the game's
    // other wishes, whose files may then be missing without being a failure.
    if (kind == StopAll)
        for (const auto& wish : m_game.m_wishes)
            for (const QString& name : wish->names) m_game.mayMiss(*wish, name);
    m_game.note(QString("click %1%2").arg(kind).arg(isClearing ? " to clear" : ""), order.wish.get());
    disturb(command);
    start(order, m_game.folder(*order.wish));
    judge(order, kind == Stop || kind == StopAll);
    leave(order);
}

// ---- logins and logouts in between ----

QVector<QJsonObject> Game::Meanwhile::comingsAndGoings() {
    const QJsonObject out{{"do", "logout"}}, announced{{"do", "announce login"}};
    const QJsonObject own = m_game.loginOf(m_person), other = m_game.loginOf(accountAfter(m_person));
    const QVector<QVector<QJsonObject>> all{{out},           {own},        {out, own},        {other},
                                            {other, own},    {out, other}, {out, other, own}, {announced},
                                            {announced, out}};
    return m_random.of(all);
}

QJsonObject Game::Meanwhile::disturb(const QJsonObject& call) {
    const QVector<QJsonObject> steps = comingsAndGoings();
    const bool isInHook = m_random.percent(30), isTwice = m_random.percent(20);
    QStringList names;
    bool isHere = true;
    for (const QJsonObject& step : steps) {
        names << step["do"].toString() + (step.contains("account") ? ' ' + step["account"].toString() : QString());
        // A logout has no account, so it compares as unequal and counts as "not here". The last
        // step that isn't an announcement decides.
        if (step["do"] != "announce login") isHere = step["account"] == accountName(m_person);
    }
    m_game.note(
        QString("meanwhile%1%2: %3").arg(isInHook ? " in a hook" : "", isTwice ? " twice" : "", names.join(", ")));
    // In a hook, the first step is handed over before the call begins, so that it can strike
    // inside the call. The loop below then skips it by its address.
    QJsonObject first{{"command", steps[0]}};
    if (isInHook) {
        first["hook"] = m_random.between(1, 10);
        first["isHandedOver"] = m_random.percent(50);
        m_game.ask("begin", first);
    }
    // "begin" doesn't wait for the answer, so the steps below overlap with the call. The answer is
    // collected with "quiet" after the last step.
    m_game.ask("begin", {{"command", call}});
    for (const QJsonObject& step : steps) {
        if (isInHook && &step == &steps[0]) continue;
        pause(m_random.percent(50) ? 10 : 300);
        if (isTwice) m_game.ask("begin", {{"command", step}});
        m_game.m_player.ask(step);
    }
    const QJsonObject ended = m_game.ask("quiet");
    m_lost.clear();
    for (const QJsonValue& path : ended["lost"].toArray()) m_lost << path.toString();
    // A step that runs in a hook or twice may end after later steps. Then another user may be logged in now, or nobody.
    const bool mayBeOther = (isInHook || isTwice) && steps.size() > 1;
    // A single step leads to the same user however late or often it runs, so isHere is enough for
    // it. With {out, own}, a late logout could undo the login.
    if (!isHere || mayBeOther) m_game.logIn(m_person);
    return ended["answers"][call["do"].toString()].toObject();
}

// ---- checks ----

QJsonArray Game::Meanwhile::awaitEnd(const Order& order, const QString& part) {
    QElapsedTimer clock, sinceMove;
    clock.start();
    for (QJsonObject before;;) {
        const auto [held, moving, all] = m_game.onTheWay(order.wish->space->entry, part);
        if (moving.isEmpty()) return held;
        // Any change counts as progress and restarts the clock for standstills. A slow transfer
        // may therefore go on until the limit for the whole wait. The first pass differs from the
        // empty object, which starts this clock before it is read.
        if (all != before) sinceMove.start();
        before = all;
        if (sinceMove.elapsed() > LongestStandstillMs || clock.elapsed() > LongestPeaceMs)
            fail(order, "still on their way: " + QStringList(moving.mid(0, 10)).join(", ") + m_game.m_player.stacks());
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
    }
}

FileTree Game::Meanwhile::arrived(const Order& order) {
    const Wish& wish = *order.wish;
    FileTree found = treeAt(wish.place, wish.list == UploadList ? m_game.shelfOf(wish).drive.tree()
                                                                : localTree(m_game.m_disk.path() + "/down"));
    found.erase(std::string());
    return found;
}

void Game::Meanwhile::awaitTidiness(const Order& order) {
    QElapsedTimer clock;
    clock.start();
    // An iterator walks through the folders only once, so a new one is needed for each look.
    while (QDirIterator(m_game.folder(*order.wish), {"*.CloudDownload"}, QDir::Files, QDirIterator::Subdirectories)
               .hasNext())
        if (clock.elapsed() > LongestStandstillMs) fail(order, "half a file stays");
}

void Game::Meanwhile::judge(const Order& order, bool mayMiss) {
    // The order matters: files are compared only after nothing moves and partial files are gone,
    // so that no half-finished state is taken for a difference.
    const QJsonArray held = awaitEnd(order);
    if (!held.isEmpty())
        fail(order, QString("%1 don't go on by themselves: %2").arg(held.size()).arg(held[0].toString()));
    awaitTidiness(order);
    Expected expected;
    expected.want({}, order.files);
    if (mayMiss) expected.mayMiss({});
    const QStringList differences = expected.compare(arrived(order));
    if (!differences.isEmpty())
        fail(order, QString("%1 of %2 differ:\n").arg(differences.size()).arg(order.files.size()) +
                        differences.mid(0, 10).join('\n'));
}

// After a refused request, each item has arrived complete, has a task that can be stopped, or is missing. If a request
// for the disk has returned StopRequested, the library must also have told the host of the missing items.
void Game::Meanwhile::judgeRefusal(const Order& order, int code) {
    const Wish& wish = *order.wish;
    const QJsonArray held = awaitEnd(order);
    const FileTree found = arrived(order);
    const bool isToTell = code == task::StopRequested && wish.space->entry == DiskEntry;
    for (const QString& name : wish.names) {
        const QString place = m_game.folder(wish) + name;
        // The added slashes make this match whole names only. For the place "/d/a", the paths
        // "/d/a" and "/d/a/x" match, but "/d/ab" doesn't.
        const auto isOfName = [&](const QJsonValue& path) { return (path.toString() + '/').startsWith(place + '/'); };
        if (std::any_of(held.begin(), held.end(), isOfName)) continue;
        const FileTree there = treeAt(name.toStdString(), found);
        if (there == treeAt(name.toStdString(), order.files)) continue;
        if (!there.empty()) fail(order, "only a part of this has come: " + name);
        // The host is told of a lost upload by its local path, and of a lost download by its id at
        // the service.
        const QString told = wish.list == UploadList ? place : m_game.shelfOf(wish).drive.id(m_game.store(wish) + name);
        if (isToTell && !m_lost.contains(told)) fail(order, "this has gone, and nobody was told: " + name);
    }
    // Proves that the remaining tasks can be stopped: after the click, none may be held any more,
    // and their partial files must go too.
    m_game.m_player.ask(click(order, Stop));
    QElapsedTimer clock;
    clock.start();
    while (!awaitEnd(order).isEmpty())
        if (clock.elapsed() > LongestStandstillMs) fail(order, "nobody can call it off");
    awaitTidiness(order);
}

// From now on, the game expects that these files stay as they are.
void Game::Meanwhile::leave(const Order& order) {
    const Wish& wish = *order.wish;
    const QString there = wish.list == UploadList ? QString::fromStdString(wish.place) : m_game.store(wish);
    // Must follow the checks, since it accepts the present state without comparing. The wish isn't
    // in Game::m_wishes, so the game has no other record of these files at the service or on the
    // disk.
    m_game.shelfOf(wish).expected.accept(m_game.shelfOf(wish).drive.tree(), there);
    m_game.m_local.accept(localTree(m_game.m_disk.path() + "/down"), QString("%1/").arg(wish.number));
}

void Game::Meanwhile::fail(const Order& order, const QString& what) {
    throw Failure{what + "\nIts history: " + order.wish->history.join("; ")};
}
