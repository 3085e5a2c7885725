// The user requests files again that they have stopped or changed, and stops other files for good.
#include <QElapsedTimer>
#include <QJsonArray>
#include <thread>

#include "failure.h"
#include "files.h"
#include "game.h"
#include "slowdown.h"

static constexpr int LongestObedienceMs = 120'000 * Slowdown;
static constexpr int Unavailable = 503;

void Game::askAgain() {
    Wish* const wish = anyWish(true);
    // In families and groups, a folder is merged with an older one of the same name. askAgainFor() can't check that.
    if (!wish || wish->list != UploadList || wish->space->isShared()) return;
    const QString name = m_random.of(wish->names);
    const QFileInfo local(folder(*wish) + name);
    if (local.exists() && !(local.isDir() && wish->isTouched)) askAgainFor(*wish, name);
}

// Uploads an item again, whether its first upload goes on, has failed or is over. In the end the service must have the
// item as it is now.
void Game::askAgainFor(Wish& wish, const QString& name) {
    ask("quiet");  // waits for earlier clicks, because a late stop could also stop the new request
    note("ask again for " + name, &wish);
    wish.isLeftAlone = true;
    wish.isWritten = wish.isWritten && !m_isDiskFull;
    const QString path = folder(wish) + name;
    FileTree tree;
    if (QFileInfo(path).isDir()) {
        tree["/"];
        for (const auto& [inside, content] : localTree(path)) tree['/' + inside] = content;
    } else {
        tree[""] = localContent(path);
    }
    expectedOf(wish).wantOnce(namesOf(wish.place + name.toStdString()), tree);
    const QString batch = QString("%1 again %2").arg(wish.number).arg(m_random.number());
    request(wish, "upload", uploadOf(wish, {name}, batch));
}

// The user stops files of an uploaded folder while the service refuses new files. These files must not be uploaded
// later, even if their folder is started or scanned again.
void Game::stopUnsent() {
    m_service.clearFaults();
    for (const char* call : {"/file/create", "/file/batchCreate", "UploadURL", "IUploadAndDownload"})
        m_service.fail(Unavailable, {call, {}, 1, Requests::Always});
    const bool isHuge = m_random.percent(40);  // then the files are stopped during the folder's scan
    upload(isHuge);
    if (!isHuge) wait();
    Wish& wish = *m_wishes.back();
    // The classic API begins uploads to the safe box by a request that isn't refused here. So they may arrive.
    const bool isHeldBack = wish.space->type != SafeBoxSpace;
    QStringList files;
    for (const QString& path : qAsConst(wish.inside))
        if (!wish.hasNamesakes && path.contains('/') && !path.endsWith('/')) files << path;
    for (int left = isHuge ? 20 : 1; left > 0 && !files.isEmpty(); --left) {
        const QString name = m_random.of(files);
        note("stop unsent " + name, &wish);
        wish.isTouched = true;
        const bool isByRow = m_random.percent(50);
        if (isByRow) ask("store");  // the click will name the file by its row, so it needs one
        const QJsonObject click{{"type", UploadList},
                                {"entry", wish.space->entry},
                                {"operation", Stop},
                                {"paths", QJsonArray{folder(wish) + name}},
                                {"isByRow", isByRow}};
        const bool wasFound = ask("click", click)["found"].toInt() > 0;
        const bool isKept = ask("store")["isStored"].toBool();  // else the kill below could undo the stop
        const std::string path = wish.place + name.toStdString();
        if (isHeldBack && wasFound && isKept)
            expectedOf(wish).mustMiss(path);
        else
            expectedOf(wish).mayMiss(path);
    }
    if (m_random.percent(50)) kill();
    m_service.clearFaults();
}

// The service has all bytes of a file, but refuses to complete the upload. Then the user uploads a new version, which
// must arrive.
void Game::editUnconfirmed() {
    m_service.clearFaults();
    for (const char* call : {"/file/complete", "/file/batchComplete"})
        m_service.fail(Unavailable, {call, {}, 1, Requests::Always});
    m_service.forgetRequests();
    upload(false);
    Wish& wish = *m_wishes.back();
    const QString name = wish.names[0], path = folder(wish) + name;
    if (!wish.hasNamesakes && !wish.space->isShared() && QFileInfo(path).isFile()) {
        QElapsedTimer clock;
        clock.start();
        while (m_service.requests("omplete") == 0 && clock.elapsed() < 3000)
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        note("change unconfirmed " + name, &wish);
        writeFile(path, madeUpSize(m_random), m_random.number());
        askAgainFor(wish, name);
    }
    m_service.clearFaults();
}

// Waits until "pause all" or "stop all" has paused or stopped every task in the list, also if the account has just
// changed.
void Game::awaitObedience(ListType list, Entry page, Operation click) {
    ask("quiet");
    QElapsedTimer clock;
    clock.start();
    for (;;) {
        const QJsonArray tasks = ask("unfinished")["tasks"].toArray();
        const auto isDisobedient = [&](const QJsonValue& task) {
            const bool isOnPage = (task["entry"] == ClassicEntry) == (page == ClassicEntry);
            // On the mounted drive, folders don't pause, so they count as paused here.
            const bool isPaused =
                task["isHeld"].toBool() || (task["entry"] == MountedEntry && !task["isFile"].toBool());
            return isOnPage && task["type"] == list && !(click == PauseAll && isPaused);
        };
        const auto task = std::find_if(tasks.begin(), tasks.end(), isDisobedient);
        if (task == tasks.end()) return;
        if (clock.elapsed() > LongestObedienceMs)
            throw Failure{QString("%1 doesn't obey a click on the whole list").arg((*task)["name"].toString())};
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
    }
}
