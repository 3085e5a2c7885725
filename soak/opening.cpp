// The user opens documents from the service and edits them. They must never see another document, or lose what they
// wrote.
#include <QElapsedTimer>
#include <QJsonArray>
#include <thread>

#include "failure.h"
#include "files.h"
#include "game.h"
#include "slowdown.h"

static constexpr int LongestOpeningMs = 120'000 * Slowdown;

void Game::openAndEdit() {
    ask("quiet");
    m_service.clearFaults();
    leaveRoom();
    const Space& space = anySpace();
    auto& [title, drive, expected] = m_shelves.of(space, accountName(m_account));
    const QString name = madeUpName(m_random, ++m_number * 100) + ".txt";
    const qint64 size = m_random.between(1, 30'000);
    note(QString("open and edit %1 of %2").arg(name, title));
    QStringList paths;
    for (const char* const folder : {"x", "y"}) {  // two documents with the same name and length
        paths << QString("open %1/%2/%3").arg(m_number).arg(folder, name);
        drive.put(paths.last(), size, m_random.number());
    }
    const auto atService = [&](const QString& path) { return drive.tree().at(path.toStdString()); };
    for (const QString& path : qAsConst(paths)) mustShow(space, path, atService(path), "another document");

    if (m_random.percent(50)) {  // another client saves a new version
        drive.put(paths[0], size, m_random.number());
        mustShow(space, paths[0], atService(paths[0]), "an older content");
    }
    const QString copy = open(space, paths[1]);
    writeFile(copy, m_random.percent(50) ? size : size + 10, m_random.number());
    const std::string written = localContent(copy);
    if (m_random.percent(50)) drive.put(paths[1], size, m_random.number());
    // The classic tree doesn't remember what it has downloaded from the safe box. So it downloads the file again,
    // beside the edited one.
    const bool isForgotten = space.type == SafeBoxSpace && space.entry == ClassicEntry;
    isForgotten ? void(open(space, paths[1])) : mustShow(space, paths[1], written, "not what was written");
    if (localContent(copy) != written) throw Failure{"opening has replaced what a person has written: " + copy};
    expected.accept(drive.tree(), QString("open %1/").arg(m_number));
}

void Game::mustShow(const Space& space, const QString& path, const std::string& content, const QString& what) {
    const QString shown = open(space, path);
    if (const std::string found = localContent(shown); found != content)
        throw Failure{QString("%1 opens as %2 with %3: %4 (should have %5)")
                          .arg(path, shown, QString::fromStdString(found), what, QString::fromStdString(content))};
}

// Returns the path of the local file that the host is asked to show.
QString Game::open(const Space& space, const QString& path) {
    const Shelves::Shelf& shelf = m_shelves.of(space, accountName(m_account));
    QJsonObject request = command(space);
    request["items"] = QJsonArray{itemOf(shelf, m_shelves.serverPath(space, shelf.drive, path), path)};
    ask("opened");
    if (const int code = ask("open", request)["code"].toInt())
        throw Failure{QString("%1 can't be opened: %2").arg(path).arg(code)};
    return awaitOpened(path);
}

QString Game::awaitOpened(const QString& path) {
    QElapsedTimer clock;
    clock.start();
    for (;;) {
        for (const QJsonValue& opened : ask("opened")["paths"].toArray())  // skips earlier documents that open late
            if (opened.toString().contains(QString::number(m_number * 100))) return opened.toString();
        if (clock.elapsed() > LongestOpeningMs) throw Failure{path + " is never opened\n" + m_player.stacks()};
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
}
