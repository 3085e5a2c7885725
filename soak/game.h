#pragma once
// Plays an impatient user with bad luck, and judges the result. In each round the user requests, stops and changes
// files, while the library and the service are disturbed. In the end the files must be as requested.
#include <QElapsedTimer>
#include <QJsonArray>
#include <QMap>
#include <QStringList>
#include <functional>
#include <memory>
#include <optional>

#include "companion/remote.h"
#include "expected.h"
#include "facade/transferlists.h"
#include "process.h"
#include "random.h"
#include "service/cloud.h"
#include "slowdown.h"
#include "spaces.h"
#include "tests/platform/smalldisk.h"

class Game {
public:
    Game(const QString& folder, SmallDisk& disk, quint64 seed);

    QString playRound(int number);  // returns a summary, or throws a Failure
    void end();

private:
    // An upload or a download that the user has requested.
    struct Wish {
        int number, account;
        int source = 0;  // for uploads: number of the wish whose local folder is used; 0: its own folder
        ListType list;
        const Space* space;
        QStringList names;   // the requested items, relative to the folder that they lie in
        std::string place;   // the folder where they must arrive, such as "box/"; empty: at the top
        QStringList inside;  // relative paths of all files and folders in the request
        // isLeftAlone: the user no longer changes or stops the items, except by "stop all".
        // isTouched: something in a requested folder was stopped or changed, so nobody knows exactly what must arrive.
        bool isLeftAlone = false, isTouched = false;
        bool hasNamesakes = false;  // items may get numbers in their names, so the user doesn't change them
        QStringList history;
        bool isWritten = true;  // false: requested while the local disk was full, so the tasks may have no rows
    };

    // ---- what the user does, and what happens to the transfers ----
    struct Action;
    static const Action Actions[];
    void upload(bool isHuge);  // isHuge: a single folder with very many files
    void uploadToTwo();        // the same items to two spaces at the same time
    void download();
    static QJsonObject itemOf(const Shelves::Shelf& shelf, const QString& serverPath, const QString& path);
    void request(const Wish& wish, const QString& what, QJsonObject command);
    void clickOne(Operation click);
    void clickAll(Operation click);
    void clearFinished();
    void clearOne();
    void changeAccount();
    // The library gives up a logout after ten seconds. With a sanitizer it is slower, so try up to five times then.
    void logOut();
    void kill();
    void changeFile();
    void removeFile();
    void renameFile();
    void trouble();
    void syncFolder();  // starts, disturbs or ends the sync folder's stand-in
    void backupDisk();
    void startBackupDisk();
    void fillDisk();
    void wait();

    // ---- items that exist before a transfer ----
    void makeKnown(const Wish& wish);
    void takeNames(Wish& wish, const FileTree& coming);
    void takeName(Wish& wish, const QString& name, const FileTree& coming);
    void layTrap(const Wish& wish, const QString& name);
    void judgeTraps();

    // ---- the user changes their mind ----
    void askAgain();
    void askAgainFor(Wish& wish, const QString& name);
    void stopUnsent();
    void editUnconfirmed();
    void awaitObedience(ListType list, Entry page, Operation click);

    // ---- one folder is transferred again and again ----
    class Days;
    void transferDaily();
    std::unique_ptr<Wish> ownWish();  // a wish that isn't in m_wishes, so that no other action touches it

    // ---- logins and logouts in the middle of requests ----
    class Meanwhile;
    void logInMeanwhile();

    // ---- documents that are opened and edited ----
    void openAndEdit();
    QString open(const Space& space, const QString& path);
    QString awaitOpened(const QString& path);
    void mustShow(const Space& space, const QString& path, const std::string& content, const QString& what);

    // ---- the end of a round ----
    // Within this time some transfer makes progress or fails, even on a busy machine. There the service may need
    // minutes to check a huge file. Meanwhile the library sends its request up to three times, and shows no progress.
    static constexpr int LongestStandstillMs = 300'000 * Slowdown;
    static constexpr int LongestPeaceMs = 1'800'000;  // a transfer that is repeated forever seems to make progress
    void leaveRoom();
    void makePeace();
    void awaitEnd();
    void judge();
    void judgeOwners();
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
    static int accountAfter(int account);  // after the last one comes the first one
    const Space& anySpace();
    Shelves::Shelf& shelfOf(const Wish& wish) { return m_shelves.of(*wish.space, accountName(wish.account)); }
    static QString store(const Wish& wish);   // the folder at the service from which the wish downloads
    QJsonObject command(const Space& space);  // the members that all requests to this space have
    QJsonObject uploadOf(const Wish& wish, const QStringList& names, const QString& batch);
    QJsonObject downloadOf(const Wish& wish, const QStringList& paths, const QString& batch);
    void logIn(int account);
    QJsonObject loginOf(int account);
    QJsonObject ask(const QString& what, QJsonObject command = {});
    Wish* anyWish(bool isToChange = false);
    Wish& newWish(ListType list);
    Expected& expectedOf(const Wish& wish);  // what must be at its target: the local disk or the space
    // Unfinished tasks whose local path contains `part`.
    struct OnTheWay {
        QJsonArray held;  // paths of the paused and failed ones
        QStringList moving;
        QJsonObject all;  // changes while any transfer makes progress, also one that the others wait for
    };
    OnTheWay onTheWay(Entry entry, const QString& part);
    void mayMiss(const Wish& wish, const QString& name);  // from now on this item needn't arrive
    QString folder(const Wish& wish) const;               // the wish's local folder
    // Writes to the file "history", which helps to explain a failure.
    void note(const QString& text, Wish* wish = nullptr);
    // Makes up files and folders, and returns their names. `make` has to create them and all that lies in the folders.
    // It gets the size -1 for a folder. isHuge: a single folder with very many files.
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
    QElapsedTimer m_sinceRoom;  // since the local disk was last full
    int m_account = 0;
    int m_number = 0;  // of the latest wish
    std::vector<std::unique_ptr<Wish>> m_wishes;
    Shelves m_shelves;
    Expected m_local;
    int m_firstKib = 0;           // memory of the library's process after its first round, to notice if it grows
    QMap<QString, int> m_counts;  // how often each action was taken in this round
};
