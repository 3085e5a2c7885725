// What exists before a transfer begins: items that have the names of the arriving ones, and contents that the service
// already has.
#include <QDateTime>
#include <QDir>
#include <QFile>
#include <chrono>
#include <thread>

#include "failure.h"
#include "files.h"
#include "game.h"

static QByteArray readSmall(const QString& path) {
    QFile file(path);
    return file.size() <= 20_MiB && file.open(QFile::ReadOnly) ? file.readAll() : QByteArray();
}

// After a restart, a transfer only knows in which second it was requested. A file that was written shortly before, in
// the same second, would count as newer than the request.
static void awaitNextSecond() {
    std::this_thread::sleep_for(std::chrono::milliseconds(1000 - QDateTime::currentMSecsSinceEpoch() % 1000));
}

// Puts a file's content at the service, so that its upload can be a rapid one.
void Game::makeKnown(const Wish& wish) {
    const QString name = m_random.of(wish.inside), known = QString("known %1").arg(wish.number);
    Shelves::Shelf& shelf = m_shelves.all()[m_random.below(int(m_shelves.all().size()))];
    const QByteArray bytes = readSmall(folder(wish) + name);
    if (bytes.isEmpty()) return;
    note(QString("%1 has %2 as %3").arg(shelf.name, name, known));
    shelf.drive.put(known, bytes);
    shelf.expected.keep(known.toStdString(), {localContent(folder(wish) + name)});
}

void Game::takeNames(Wish& wish, const FileTree& coming) {
    if (wish.list == DownloadList && m_isDiskFull) return;
    bool isTaken = false;
    for (const QString& name : qAsConst(wish.names)) {
        if (!m_random.percent(7)) continue;
        takeName(wish, name, treeAt(name.toStdString(), coming));
        isTaken = true;
    }
    if (isTaken) awaitNextSecond();
}

// Puts a file or folder where `coming` is about to arrive. Uploads must not replace it, downloads only as told below.
void Game::takeName(Wish& wish, const QString& name, const FileTree& coming) {
    const bool isUpload = wish.list == UploadList, isFolder = m_random.percent(coming.count("/") ? 70 : 20);
    note(QString("%1 is taken by a %2").arg(name, isFolder ? "folder" : "file"), &wish);
    wish.hasNamesakes = true;
    Expected& expected = expectedOf(wish);
    const std::string top = wish.place + name.toStdString();
    const auto put = [&](const std::string& rest) {
        const QString path = QString::fromStdString(top + rest);
        const QString local = folder(wish) + name + QString::fromStdString(rest);
        const QByteArray other = "older " + QByteArray::number(m_random.below(1000));
        if (isUpload) {
            Drive& drive = shelfOf(wish).drive;
            drive.put(path, m_random.percent(20) ? readSmall(local) : other);
            return expected.keep(top + rest, {drive.tree().at(top + rest)});
        }
        QDir().mkpath(QFileInfo(local).path());
        writeText(local, other);
        // A file may replace a local one only if the user has requested this file, and not a folder above it.
        const auto chosen = coming.find(rest);
        expected.keep(top + rest, {localContent(local),
                                   chosen == coming.end() || !rest.empty() ? localContent(local) : chosen->second});
    };
    if (isFolder) expected.allow(top + '/', "");
    put(isFolder ? "/their own" : "");
    for (const auto& [rest, content] : coming)
        if (isFolder && !rest.empty() && rest.back() != '/' && m_random.percent(20)) put(rest);

    const std::string gap = isUpload ? "" : " ";
    const bool isFilledUp = coming.count("/") && (isUpload || isFolder) &&
                            (wish.space->entry == ClassicEntry || (isUpload && wish.space->isShared()));
    if (!isFilledUp) return expected.wantOnce(namesOf(top, gap), coming);
    if (!isFolder) return expected.mayMiss(top);  // the folder can't be made, because a file has its name
    for (const auto& [rest, content] : coming) {  // any of the files may get a number in its name
        std::vector<std::string> names = namesOf(top + rest, gap);
        for (const std::string& other : namesOf(top, gap)) names.push_back(other + rest);
        expected.wantOnce(names, {{"", content}});
    }
}

static const char Private[] = "private";

// Plays another user, who puts a link at the name of the partial file. It leads to a private file, which must not be
// overwritten.
void Game::layTrap(const Wish& wish, const QString& name) {
    writeText(Private, Private);
    const QString id = shelfOf(wish).drive.id(store(wish) + name), link = id + ".CloudDownload";
    note("a link is laid for " + name);
    QFile::link(m_folder + '/' + Private, folder(wish) + link);
    m_local.allow(wish.place + link.toStdString(), localContent(Private));
}

void Game::judgeTraps() {
    QFile file(Private);
    if (file.open(QFile::ReadOnly) && file.readAll() != Private) throw Failure{"a link has led to a private file"};
}
