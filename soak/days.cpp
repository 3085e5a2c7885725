// Transfers one folder again and again. Meanwhile users edit its files at both ends, put another folder in its place,
// and interrupt transfers. Afterwards no file may be lost or doubled. Only overwritten versions may be missing.
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <QDir>
#include <QElapsedTimer>
#include <QJsonArray>
#include <thread>

#include "base/async/guarded.h"
#include "failure.h"
#include "files.h"
#include "game.h"
#include "slowdown.h"

static constexpr int LongestDayMs = 120'000 * Slowdown;
static const QStringList Names{"a.txt", "a(1).txt", "film.avi", "year/IMG_0001.jpg", "year/IMG_0002.jpg"};

class Game::Days {
public:
    explicit Days(Game& game);
    void play();

private:
    enum End { Here, AtService };
    struct Edit {
        std::string former, content;
    };

    // ---- what the users do ----
    void fill();
    void edit(End end);
    std::string write(End end, const QString& path);
    void putAnother();
    void writeOwn();  // the user writes files with the names of those to be downloaded
    void closeToOthers();
    void choose();
    void expectRelative();
    void hearOfRelatives();
    void sleep();

    // ---- the transfer ----
    void ask();
    void click(Operation click, const QJsonArray& places);
    void awaitEvening();

    // ---- what must be there ----
    FileTree filesAt(End end) const;
    void need(const FileTree& files);
    void replace(const Edit& edit, bool mayStay);
    void allowAll();  // whatever is at the target now may stay there
    void judge();
    void judgePrivate();
    [[noreturn]] void fail(const QString& what) const;
    void leave();
    void note(const QString& text) { m_game.note(text, m_wish.get()); }

    Game& m_game;
    Random& m_random;
    const std::unique_ptr<Wish> m_wish;
    const End m_source, m_target;
    const QString m_name, m_here;
    Drive m_drive;
    std::map<std::string, int> m_needed;  // how often each content must be at the target
    std::set<std::string> m_allowed;      // contents of which more copies are allowed
    std::set<QString> m_private;
    bool m_isHeld = false;
    bool m_keepsOld;  // at the target, an old version may stay beside the new one
    // What other users have written at the target.
    std::shared_ptr<Guarded<QVector<Edit>>> m_edits = std::make_shared<Guarded<QVector<Edit>>>();
};

void Game::transferDaily() {
    ask("quiet");
    m_service.clearFaults();
    leaveRoom();
    logIn(m_account);  // requests of the classic tree that a full disk has interrupted go on with the next login
    Days(*this).play();
}

std::unique_ptr<Game::Wish> Game::ownWish() {
    newWish(m_random.percent(50) ? UploadList : DownloadList);
    std::unique_ptr<Wish> wish = std::move(m_wishes.back());
    m_wishes.pop_back();
    return wish;
}

Game::Days::Days(Game& game)
    : m_game(game),
      m_random(game.m_random),
      m_wish(game.ownWish()),
      m_source(m_wish->list == UploadList ? Here : AtService),
      m_target(m_source == Here ? AtService : Here),
      m_name(QString("day by day %1 of").arg(m_wish->number)),
      m_here(game.folder(*m_wish)),
      m_drive(game.shelfOf(*m_wish).drive),
      // The classic tree forgets what it has downloaded from the safe box. So an old version may stay beside a new one.
      m_keepsOld(m_source == Here ? m_wish->space->keepsBoth()
                                  : m_wish->space->entry == ClassicEntry && m_wish->space->type == SafeBoxSpace) {
    m_wish->names = QStringList{m_name};
}

void Game::Days::play() {
    note(QString("%1 %2 day by day: %3%4")
             .arg(m_source == Here ? "upload" : "download", m_name, m_game.shelfOf(*m_wish).name,
                  m_wish->space->entry == ClassicEntry ? " by the classic tree" : ""));
    QDir().mkpath(m_here);
    fill();
    need(filesAt(m_source));
    if (m_target == Here && m_random.percent(50)) writeOwn();
    for (int left = m_random.between(2, 5); left > 0; --left) {
        if (m_source == Here && m_random.percent(30)) expectRelative();
        if (m_random.percent(20)) {
            note("answers are lost");
            m_game.m_service.loseAnswer({"/", {}, m_random.between(1, 30), m_random.between(1, 3)});
        }
        ask();
        if (left > 1 && m_random.percent(30)) {
            std::this_thread::sleep_for(std::chrono::milliseconds(m_random.below(300)));
            note("pause");
            click(Pause, {m_here + m_name});
            m_isHeld = true;
        } else {
            awaitEvening();
            judge();
            m_isHeld = false;
        }
        if (left > 1) sleep();
    }
    leave();
}

// ---- what the users do ----

void Game::Days::fill() {
    for (const QString& name : Names) write(m_source, m_name + '/' + name);
    const QString refused = m_name + "/refused", original = m_name + '/' + Names[0], twin = m_name + '/' + Names[1];
    const bool hasTwins = m_random.percent(50);
    if (m_source == AtService) {
        m_drive.put(refused, "refused");
        m_drive.setAudit(refused, 3);
        if (hasTwins) m_drive.put(twin, m_drive.read(original));
        return;
    }
    writeText(m_here + refused + "?", "refused");  // the service refuses this name
    if (!hasTwins) return;
    QFile::remove(m_here + twin);
    QFile::copy(m_here + original, m_here + twin);
}

// Changes a file's content, but neither its size nor its modification time, as programs with encrypted containers do.
static bool writeIntoContainer(const QString& path, quint64 text) {
    const int file = open(QFile::encodeName(path).constData(), O_RDWR);
    struct stat before {};
    if (file < 0 || fstat(file, &before) != 0) return false;
    const timespec times[]{before.st_atim, before.st_mtim};
    const bool isWritten =
        pwrite(file, &text, sizeof text, before.st_size / 2) == sizeof text && futimens(file, times) == 0;
    close(file);
    return isWritten;
}

std::string Game::Days::write(End end, const QString& path) {
    const qint64 size = m_random.percent(10) ? m_random.between(5 << 20, 15 << 20) : m_random.between(16, 20'000);
    const quint64 text = m_random.number();
    if (end == AtService) {
        m_drive.put(path, size, text);
        return m_drive.tree().at(path.toStdString());
    }
    const QString local = m_here + path;
    if (!m_random.percent(30) || !writeIntoContainer(local, text)) {
        QDir().mkpath(QFileInfo(local).path());
        writeFile(local, size, text, m_target == Here ? m_game.m_disk.path() + "/new" : "new");
        m_private.erase(local);
    }
    return localContent(local);
}

void Game::Days::edit(End end) {
    const FileTree files = filesAt(end);
    if (files.empty()) return;
    const auto file = std::next(files.begin(), m_random.below(int(files.size())));
    const QString path = QString::fromStdString(file->first);
    const std::string content = write(end, path);
    note(QString(end == Here ? "edit %1 (now %2)" : "edit %1 at the service (now %2)")
             .arg(path, QString::fromStdString(content)));
    replace({file->second, content}, end == m_target || m_keepsOld);
}

// Replaces the local folder by another one with the same name, as if the user had inserted another memory card.
void Game::Days::putAnother() {
    note("another folder takes its place");
    if (m_target == Here) {
        QDir(m_here).removeRecursively();  // not only m_name: the download may have got another name
        QDir().mkpath(m_here);
        m_needed.clear();
        m_private.clear();
        need(filesAt(m_source));
        return writeOwn();
    }
    const QString away = QString("%1/up/former %2").arg(m_game.m_folder).arg(m_random.number());
    if (!QDir().rename(m_here + m_name, away)) throw Failure{"can't move " + m_name};
    std::map<std::string, int> arrived;
    for (const auto& [path, content] : filesAt(m_target)) ++arrived[content];
    for (auto& [content, count] : m_needed) {
        if (arrived[content] < count) m_allowed.insert(content);
        count = std::min(count, arrived[content]);
    }
    // An old version stays at the service if the user moved the folder away before the newer one was uploaded.
    allowAll();
    fill();
    need(filesAt(m_source));
}

void Game::Days::writeOwn() {
    for (const QString& name : Names) {
        if (!m_random.percent(30)) continue;
        const std::string content = write(Here, m_name + '/' + name);
        note(QString("an own %1 (%2)").arg(name, QString::fromStdString(content)));
        need({{{}, content}});
    }
}

void Game::Days::closeToOthers() {
    note("closed to others");
    for (const auto& [path, content] : filesAt(Here)) {
        const QString local = m_here + QString::fromStdString(path);
        QFile::setPermissions(local, QFile::ReadOwner | QFile::WriteOwner);
        m_private.insert(local);
    }
}

// Downloads a single file, which may replace the local file with its name.
void Game::Days::choose() {
    const FileTree files = filesAt(m_source), own = filesAt(m_target);
    const auto& [path, content] = *std::next(files.begin(), m_random.below(int(files.size())));
    const QString name = QString::fromStdString(path);
    note("choose " + name);
    QJsonObject request = m_game.downloadOf(*m_wish, {name}, QString::number(m_random.number()));
    const QString folder = QFileInfo(m_here + name).path();
    QDir().mkpath(folder);
    request["dir"] = folder;
    m_game.ask("download", request);
    const auto former = own.find(path);
    // The download of the whole folder may bring this file, too. One copy is enough, but there may be two.
    const int needed = std::max(m_needed[content], 1);
    replace({former == own.end() ? std::string() : former->second, content}, true);
    m_needed[content] = needed;
    m_allowed.insert(content);
    allowAll();  // older versions may stay: the library may have forgotten that it has downloaded them
    awaitEvening();
}

// Lets another user write one of the files at the service while the folder is uploaded.
void Game::Days::expectRelative() {
    const QString path = m_name + '/' + m_random.of(Names);
    note("a relative will write " + path);
    const auto come = [path, text = m_random.number(), drive = m_drive, edits = m_edits, &service = m_game.m_service,
                       account = accountName(m_wish->account)]() mutable {
        // The library looks whether somebody else has written the file, and then reports its upload as complete. Nobody
        // can protect what is written between these two requests.
        if (service.isSent(account, QFileInfo(path).fileName())) return;
        drive.put(path, 1000, text);
        // Ask after put() which version it has replaced. Before put(), the upload could still write another one.
        const std::string former = drive.former(path);
        (*edits)->append({former, drive.tree().at(path.toStdString())});
    };
    m_game.m_service.before({{}, {}, m_random.between(1, 6)}, come);
}

void Game::Days::hearOfRelatives() {
    m_game.m_service.clearFaults();
    for (const Edit& edit : m_edits->take()) {
        replace(edit, true);
        // Two local files, "a.txt" and "a(1).txt", may have the same content. If another user has written an "a.txt" at
        // the service, both may be uploaded as "a(1).txt". Then one copy is enough.
        for (auto& [content, count] : m_needed) {
            if (count > 1) m_allowed.insert(content);
            count = std::min(count, 1);
        }
    }
}

void Game::Days::sleep() {
    hearOfRelatives();
    const bool isKilled = m_random.percent(20), isLoggedOut = !isKilled && m_random.percent(20);
    if (isKilled) {
        note("kill");
        m_game.kill();
    }
    if (isLoggedOut) {
        note("log out and in");
        m_game.logOut();
        m_game.logIn(m_game.m_account);
    }
    // The library may have forgotten which file an interrupted transfer was to replace. Then the old version stays.
    if (isKilled || (isLoggedOut && m_isHeld)) {
        m_keepsOld = true;
        allowAll();
    }
    if (m_random.percent(20)) putAnother();
    for (int left = m_random.below(4); left > 0; --left) edit(m_source);
    if (m_random.percent(40)) edit(m_target);
    // Don't change permissions while the download is paused. They change the file's stamp, so the library compares the
    // content with the digest in the task instead. That may already be the new version's digest. Then the old file
    // would count as edited, and stay beside the new one.
    if (m_target == Here && !m_isHeld && m_random.percent(20)) closeToOthers();
    if (m_target == Here && m_random.percent(20)) choose();
}

// ---- the transfer ----

void Game::Days::ask() {
    for (const bool isLastTry : {false, true}) {
        const QString batch = QString("%1 %2").arg(m_wish->number).arg(m_random.number());
        note("ask");
        const QJsonObject answer = m_source == Here
                                       ? m_game.ask("upload", m_game.uploadOf(*m_wish, {m_name}, batch))
                                       : m_game.ask("download", m_game.downloadOf(*m_wish, {m_name}, batch));
        const int code = answer["code"].toInt();
        if (code == 0) return;
        if (isLastTry) fail(QString("refused with %1").arg(code));
        m_game.m_service.clearFaults();
    }
}

void Game::Days::click(Operation click, const QJsonArray& places) {
    m_game.ask("click", {{"type", m_wish->list},
                         {"entry", m_wish->space->entry},
                         {"operation", click},
                         {"isGivenUp", click == Stop},
                         {"paths", places}});
}

// Waits until no transfer of the folder runs or waits. Starts paused and failed ones again, up to three times.
void Game::Days::awaitEvening() {
    QElapsedTimer clock;
    clock.start();
    for (int tries = 0;;) {
        const auto [held, moving, all] = m_game.onTheWay(m_wish->space->entry, m_here);
        if (moving.isEmpty() && (held.isEmpty() || ++tries > 3)) break;
        if (moving.isEmpty()) {
            m_game.m_service.clearFaults();
            click(Start, held);
        }
        if (clock.elapsed() > LongestDayMs) fail("still on their way: " + moving.join(", "));
        judgePrivate();
    }
    hearOfRelatives();
}

// ---- what must be there ----

FileTree Game::Days::filesAt(End end) const {
    FileTree files;
    for (const auto& [path, content] : end == Here ? localTree(m_here) : m_drive.tree()) {
        const QString name = QString::fromStdString(path);
        if (name.startsWith(m_name) && !name.endsWith('/') && !name.contains("refused") &&
            !name.endsWith(".CloudDownload"))
            files[path] = content;
    }
    return files;
}

void Game::Days::need(const FileTree& files) {
    for (const auto& [path, content] : files) ++m_needed[content];
}

void Game::Days::replace(const Edit& edit, bool mayStay) {
    ++m_needed[edit.content];
    if (const auto former = m_needed.find(edit.former); former != m_needed.end() && former->second > 0)
        --former->second;
    if (mayStay) m_allowed.insert(edit.former);
}

void Game::Days::allowAll() {
    for (const auto& [path, content] : filesAt(m_target)) m_allowed.insert(content);
}

void Game::Days::judge() {
    std::map<std::string, int> found;
    QStringList faults, files;
    for (const auto& [path, content] : filesAt(m_target)) {
        ++found[content];
        files << QString::fromStdString(path + ": " + content);
    }
    for (const auto& [content, count] : m_needed)
        if (found[content] < count) faults << QString::fromStdString(content + " is lost");
    // comesAgain: the classic tree uploads unchanged files each time. If a file has got a number in its name at the
    // service, the next upload may make another copy.
    const bool comesAgain = m_source == Here && m_wish->space->entry == ClassicEntry;
    for (const auto& [content, count] : found)
        if (count > m_needed[content] && !m_allowed.count(content) && !(comesAgain && m_needed[content] > 0))
            faults << QString::fromStdString(content + " is there too often");
    judgePrivate();
    if (!faults.isEmpty()) fail(faults.join('\n') + "\nThere are:\n" + files.join('\n'));
}

void Game::Days::judgePrivate() {
    for (const QString& path : m_private) {
        struct stat facts {};
        if (stat(QFile::encodeName(path).constData(), &facts) == 0 && (facts.st_mode & 077))
            fail("others can read " + path);
    }
}

void Game::Days::fail(const QString& what) const {
    throw Failure{what + "\nIts history: " + m_wish->history.join("; ")};
}

// Stops the transfer. For the rest of the round these files must stay as they are.
void Game::Days::leave() {
    click(Stop, {m_here + m_name});
    m_game.shelfOf(*m_wish).expected.accept(m_drive.tree(), m_name);
    m_game.m_local.accept(localTree(m_game.m_disk.path() + "/down"), QString("%1/").arg(m_wish->number));
}
