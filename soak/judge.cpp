// After each round: ends all disturbances, waits for the transfers, and checks the result.
#include <QDir>
#include <QElapsedTimer>
#include <QJsonArray>
#include <QJsonDocument>
#include <QSet>
#include <thread>

#include "failure.h"
#include "game.h"
#include "slowdown.h"

static constexpr int MostThreads = 190;  // after a round: idle threads end only after a while
// The process may grow by this after its first round, because each round leaves some tasks in memory.
static constexpr int MostGrowthKib = 200'000 * Slowdown;

// Starts everything again for all accounts, and ends with the one that is logged in now.
void Game::makePeace() {
    note("peace");
    m_service.clearFaults();
    m_service.dropConnections();
    leaveRoom();
    ask("quiet");
    const int last = m_account;
    int account = last;
    do {
        account = accountAfter(account);
        logOut();
        logIn(account);
        judgeOwners();
        for (const Entry page : {DiskEntry, ClassicEntry})
            for (const ListType list : {UploadList, DownloadList})
                ask("click", {{"type", list}, {"entry", page}, {"operation", StartAll}});
        awaitEnd();
    } while (account != last);
}

static QString toText(const QJsonValue& task) { return QJsonDocument(task.toObject()).toJson(QJsonDocument::Compact); }

static QString listOf(const QJsonArray& tasks) {
    QStringList lines;
    for (const QJsonValue& task : tasks)
        if (lines.size() < 40) lines << toText(task);
    return lines.join('\n');
}

void Game::awaitEnd() {
    QElapsedTimer clock, sinceMove;
    clock.start();
    QJsonObject before;
    QMap<QString, int> tries;
    bool isTold = false;
    for (;;) {
        const QJsonObject now = ask("unfinished");
        const QJsonArray tasks = now["tasks"].toArray();
        if (tasks.isEmpty()) return;
        if (now != before) sinceMove.start();
        before = now;
        if (sinceMove.elapsed() > 10'000 && !std::exchange(isTold, true)) note("nothing moves:\n" + listOf(tasks));
        if (sinceMove.elapsed() > LongestStandstillMs || clock.elapsed() > LongestPeaceMs) {
            const QJsonArray all = ask("unfinished", {{"withChildren", true}})["tasks"].toArray();
            throw Failure{QString("%1 tasks don't end:\n").arg(all.size()) + listOf(all) + '\n' + m_player.stacks()};
        }
        // A user would start paused and failed tasks again. After seven tries the task is stopped, and judge() finds
        // out whether its file may be missing.
        for (const QJsonValue& task : tasks) {
            if (!task["isHeld"].toBool()) continue;
            // Counts the tries of a path, because a folder that can't be made gets another task with each try.
            const int attempt = ++tries[QString("%1 %2 ").arg(task["type"].toInt()).arg(task["entry"].toInt()) +
                                        task["place"].toString()];
            if (attempt == 8) note("given up: " + toText(task));
            ask("click", {{"type", task["type"]},
                          {"entry", task["entry"]},
                          {"operation", attempt < 8 ? Start : Stop},
                          {"isGivenUp", attempt >= 8},
                          {"paths", QJsonArray{task["place"]}}});
        }
        std::this_thread::sleep_for(std::chrono::milliseconds(200));
    }
}

void Game::judge() {
    judgeTraps();
    for (const Shelves::Shelf& shelf : m_shelves.all()) compare(shelf.name, shelf.expected, shelf.drive.tree());
    compare("the local disk", m_local, localTree(m_disk.path() + "/down"));
    const QJsonObject state = ask("examine");
    if (state.contains("problem")) throw Failure{state["problem"].toString()};
    for (const char* list : {"upload", "download"})
        if (state["counts"][list].toInt() != 0)
            throw Failure{QString("something remains in the list of %1s").arg(list)};
    if (m_syncFolder) m_syncFolder->forget();
    if (m_backupDisk) m_backupDisk->forget();
    judgeRows();
    judgeCompanions();
    judgeLog();
}

// No list may show another user's transfer.
void Game::judgeOwners() {
    for (const QJsonValue& task : ask("tasks"))
        for (const auto& wish : m_wishes)
            if (wish->account != m_account && task["place"].toString().startsWith(folder(*wish)))
                throw Failure{accountName(m_account) + " sees a transfer of another user: " + toText(task)};
}

// Files that a list shows as finished must exist. Only files of m_wishes are checked, because others may have been
// deleted.
void Game::judgeArrivals(const QJsonObject& tasks) {
    QSet<QString> ids;
    for (const Shelves::Shelf& shelf : m_shelves.all())
        for (const auto& [path, content] : shelf.drive.tree())
            if (path.back() != '/') ids.insert(shelf.drive.id(QString::fromStdString(path)));
    for (const QJsonValue& task : tasks) {
        if (!task["isFile"].toBool() || !task["isFinished"].toBool()) continue;
        const QString path = task["path"].toString();
        const auto isOfRound = [&](const auto& wish) { return path.startsWith(folder(*wish)); };
        if (std::none_of(m_wishes.begin(), m_wishes.end(), isOfRound)) continue;
        const bool isThere = task["type"] == UploadList ? ids.contains(task["sid"].toString()) : QFile::exists(path);
        if (!isThere) throw Failure{"a list says that this has arrived, and it isn't there: " + toText(task)};
    }
}

// After a new login the tasks come from the database. They must be the same as in the lists before.
void Game::judgeRows() {
    const QJsonObject before = ask("tasks");
    judgeArrivals(before);
    logOut();
    logIn(m_account);
    const QJsonObject after = ask("tasks");
    QStringList lsids = before.keys() + after.keys(), differences;
    lsids.removeDuplicates();
    for (const QString& lsid : qAsConst(lsids)) {
        const QJsonObject was = before[lsid].toObject(), is = after[lsid].toObject();
        for (const char* fact : {"name", "path", "sid", "psid", "status", "stage", "error", "size"})
            if (was[fact] != is[fact])
                differences << QString("%1 of %2: was %3, is %4")
                                   .arg(fact, lsid, was[fact].toVariant().toString(), is[fact].toVariant().toString());
    }
    if (!differences.isEmpty())
        throw Failure{QString("%1 facts of tasks change with a new login:\n").arg(differences.size()) +
                      differences.mid(0, 10).join('\n')};
}

// The programs beside the host must be told of the latest login, however they have behaved before.
void Game::judgeCompanions() {
    if (m_syncFolder && m_syncFolder->process() == 0) m_syncFolder.reset();  // it has died
    if (m_syncFolder) judgeLogin(*m_syncFolder, "sync folder");
    if (!m_backupDisk) return;
    if (m_backupDisk->process() == 0) startBackupDisk();
    judgeLogin(*m_backupDisk, "backup disk");
}
// A program that was slow to answer may first be told of earlier logins, so this waits for the latest.
void Game::judgeLogin(const companion::Remote& program, const QString& name) {
    QVector<QJsonObject> logins;
    do {
        const int known = logins.size();
        logins = program.waitFor("updateAccount", known + 1);
        if (logins.size() <= known)
            throw Failure{"the " + name + " isn't told who has logged in\n" + m_player.stacks()};
    } while (logins.last()["UserName"] != accountName(m_account));
}

void Game::compare(const QString& where, const Expected& expected, const FileTree& found) {
    const QStringList differences = expected.compare(found);
    if (differences.isEmpty()) return;
    QStringList lines{QString("%1 differences on %2:").arg(differences.size()).arg(where)};
    for (const QString& difference : differences.mid(0, 12)) lines << "  " + difference;
    for (const auto& wish : m_wishes) {
        if (&expectedOf(*wish) != &expected) continue;
        const auto concerns = [&](const QString& difference) {
            return std::any_of(wish->names.begin(), wish->names.end(), [&](const QString& name) {
                return difference.startsWith(QString::fromStdString(wish->place) + name);
            });
        };
        if (std::any_of(differences.begin(), differences.end(), concerns))
            lines << "Its history: " + wish->history.join("; ");
    }
    throw Failure{lines.join('\n')};
}

void Game::judgeProcess(int threads, int kib) {
    if (!m_firstKib) m_firstKib = kib;
    if (threads > MostThreads) throw Failure{QString("%1 threads are left\n").arg(threads) + m_player.stacks()};
    if (kib - m_firstKib > MostGrowthKib)
        throw Failure{QString("the process has grown from %1 to %2 KiB").arg(m_firstKib).arg(kib)};
}

// No log may contain a secret. One pass looks for all secrets, by their first eight characters.
void Game::judgeLog() {
    ask("flush");
    QMultiHash<quint64, QByteArray> secrets;
    const auto beginning = [](const char* text) {
        quint64 number;
        memcpy(&number, text, sizeof number);
        return number;
    };
    for (const QString& secret : m_service.secretsHandedOut() + QStringList{Cloud::Password})
        if (const QByteArray text = secret.toUtf8(); text.size() >= 8) secrets.insert(beginning(text), text);
    for (const QString& name : QDir(m_folder).entryList({"log.*"}, QDir::Files)) {
        QFile file(name);
        if (!file.open(QFile::ReadOnly)) continue;
        const QByteArray text = file.readAll();
        for (int at = 0; at + 8 <= text.size(); ++at) {
            const quint64 here = beginning(text.constData() + at);
            for (auto secret = secrets.constFind(here); secret != secrets.constEnd() && secret.key() == here; ++secret)
                if (text.mid(at, secret->size()) == *secret)
                    throw Failure{"a secret in " + name + ": " + text.mid(qMax(0, at - 200), 300)};
        }
    }
}

// When the user has cleared the lists, none of their tasks may have a row in the database after the next login.
void Game::clearLists() {
    for (const Entry page : {DiskEntry, ClassicEntry})
        ask("click", {{"type", FinishedList}, {"entry", page}, {"operation", StopAll}});
    logOut();
    logIn(m_account);
    const QJsonArray rows = ask("rows left")["rows"].toArray();
    if (!rows.isEmpty()) throw Failure{QString("%1 rows are left for good:\n").arg(rows.size()) + listOf(rows)};
}

void Game::cleanUp() {
    if (m_random.percent(70)) clearLists();
    for (Shelves::Shelf& shelf : m_shelves.all()) {
        QSet<QString> tops;
        for (const auto& [path, content] : shelf.drive.tree())
            tops.insert(QString::fromStdString(path).section('/', 0, 0));
        for (const QString& top : qAsConst(tops)) shelf.drive.remove(top);
        shelf.expected = {};
    }
    QDir(m_folder + "/up").removeRecursively();
    QDir(m_disk.path() + "/down").removeRecursively();
    m_local = {};
    m_wishes.clear();
}
