#pragma once
// A user without patience and with bad luck, and the judge of what comes of it. A game is played in rounds:
// things are asked for, taken back, changed and disturbed; then everything is left in peace, and must be as
// it was asked for.
#include <QElapsedTimer>
#include <QJsonArray>
#include <QMap>
#include <QStringList>
#include <functional>
#include <memory>
#include <optional>

#include "companion/remote.h"
#include "expected.h"
#include "process.h"
#include "random.h"
#include "service/cloud.h"
#include "spaces.h"
#include "tests/platform/smalldisk.h"

class Game {
public:
    Game(const QString& folder, SmallDisk& disk, quint64 seed);

    QString playRound(int number);  // what is to be said about it; throws a Failure
    void end();

private:
    enum List { Uploads = 1, Downloads = 2, Finished = 3 };
    enum Click { Pause = 1, Start = 2, Stop = 3, PauseAll = 4, StartAll = 5, StopAll = 6 };

    // One request for files and folders.
    struct Wish {
        int number, account;
        int source = 0;  // the wish whose local files these are, too
        List list;
        const Space* space;
        QStringList names;   // of what was asked for
        std::string place;   // of these, among what is expected
        QStringList inside;  // all paths below that place
        // Nobody stops or changes what he has just asked for again, and no more than that can be known of a
        // folder once something in it was.
        bool isLeftAlone = false, isTouched = false;
        bool hasNamesakes = false;  // nobody changes it either: what it is called can't be known
        QStringList history;
        bool isWritten = true;  // false: there was no room for its rows
    };

    // ---- what a person does, and what happens to them ----
    struct Action;
    static const Action Actions[];
    void upload(bool isHuge);  // one folder that isn't read in a moment
    void uploadToTwo();        // spaces, at once
    void download();
    static QJsonObject itemOf(const Shelves::Shelf& shelf, const QString& serverPath, const QString& path);
    void request(const Wish& wish, const QString& what, QJsonObject command);
    void clickOne(Click click);
    void clickAll(Click click);
    void clearFinished();
    void clearOne();
    void changeAccount();
    void logOut();  // it has ten seconds, which a sanitizer may use up
    void kill();
    void changeFile();
    void removeFile();
    void renameFile();
    void trouble();
    void syncFolder();  // the programs beside the host come, misbehave and go
    void backupDisk();
    void startBackupDisk();
    void fillDisk();
    void wait();

    // ---- what is there before ----
    void makeKnown(const Wish& wish);
    void takeNames(Wish& wish, const FileTree& coming);
    void takeName(Wish& wish, const QString& name, const FileTree& coming);
    void layTrap(const Wish& wish, const QString& name);
    void judgeTraps();

    // ---- second thoughts ----
    void askAgain();
    void askAgainFor(Wish& wish, const QString& name);
    void stopUnsent();
    void editUnconfirmed();
    void awaitObedience(List list, Entry page, Click click);

    // ---- one folder, day by day ----
    class Days;
    void transferDaily();
    std::unique_ptr<Wish> ownWish();  // that nobody else knows of

    // ---- logins and logouts in the middle of something ----
    class Meanwhile;
    void logInMeanwhile();

    // ---- documents that are opened, and worked on ----
    void openAndEdit();
    QString open(const Space& space, const QString& path);
    QString awaitOpened(const QString& path);
    void mustShow(const Space& space, const QString& path, const std::string& content, const QString& what);

    // ---- peace and judgement ----
    void leaveRoom();
    void makePeace();
    void awaitEnd();
    void judge();
    void judgeArrivals(const QJsonObject& tasks);
    void judgeRows();
    void judgeLog();
    void judgeCompanions();
    void judgeLogin(const companion::Remote& program, const QString& name);
    void judgeProcess(int threads, int kib);
    void compare(const QString& where, const Expected& expected, const FileTree& found);
    void clearLists();
    void cleanUp();

    static QString accountName(int account);
    const Space& anySpace();
    Shelves::Shelf& shelfOf(const Wish& wish) { return m_shelves.of(*wish.space, accountName(wish.account)); }
    static QString store(const Wish& wish);   // at the service, of what comes down
    QJsonObject command(const Space& space);  // how a page names it
    QJsonObject uploadOf(const Wish& wish, const QStringList& names, const QString& batch);
    QJsonObject downloadOf(const Wish& wish, const QStringList& paths, const QString& batch);
    void logIn(int account);
    QJsonObject loginOf(int account);
    QJsonObject ask(const QString& what, QJsonObject command = {});
    Wish* anyWish(bool isToChange = false);
    Wish& newWish(List list);
    Expected& expectedOf(const Wish& wish);  // where it arrives
    // Whose local path has this in it: the places of those that were called off, and all others.
    struct OnTheWay {
        QJsonArray held;
        QStringList moving;
    };
    OnTheWay onTheWay(Entry entry, const QString& part);
    void mayMiss(const Wish& wish, const QString& name);   // as it was stopped or removed
    QString folder(const Wish& wish) const;                // on the disk, of what goes up or comes down
    void note(const QString& text, Wish* wish = nullptr);  // for who looks into a failure
    // Their names; a size of -1 asks for a folder. One folder, if it is to be huge.
    QStringList drawItems(bool withFolders, bool isHuge,
                          const std::function<void(const QString& path, qint64 size, quint64 seed)>& make);

    const QString m_folder;
    const quint64 m_seed;
    Random m_random;
    Cloud m_service;
    SmallDisk& m_disk;
    Process m_player;
    std::unique_ptr<companion::Program> m_syncFolder;
    std::optional<companion::Remote> m_backupDisk;
    bool m_isDiskFull = false;
    QElapsedTimer m_sinceRoom;  // after it was full
    int m_account = 0;
    int m_number = 0;  // of the latest wish
    std::vector<std::unique_ptr<Wish>> m_wishes;
    Shelves m_shelves;
    Expected m_local;
    int m_firstKib = 0;           // of this process, after its first round
    QMap<QString, int> m_counts;  // what was done in this round
};
