#pragma once
// The user's transfers. The library gets files and folders as tasks, keeps them and works through them by
// itself; here they are handed over, watched and commanded. One process at a time has them.
#include <QMap>
#include <QSet>
#include <functional>

#include "cache/taskbook.h"
#include "host/earlierarrivals.h"
#include "host/failure.h"
#include "host/remotedrive.h"
#include "host/transfernotes.h"
#include "host/workplace.h"
#include "platform/filetruth.h"

class Transfers {
public:
    Transfers();  // with the tasks that were left; none of them runs yet
    // Ends the background work of the process. What still arrives meanwhile is told, too: who doesn't know of it asks for it
    // again, and has it twice.
    ~Transfers();

    // With what was under way when the last process ended. None of it has moved yet when the function is called.
    void goOn(const std::function<void()>& atFirst = [] {});
    // These go on as well, as long as the drive lives. What is on its way already isn't taken twice.
    void put(const RemoteDrive& drive, const QStringList& paths, const RemoteDrive::Item& folder);
    void get(const RemoteDrive& drive, const QVector<RemoteDrive::Item>& items, const QString& folder);

    // "pause", "start", "stop" or "clear", with the numbers or names of tasks or for all of them. Answers
    // with the lists (host/tasklist.h), whether all has arrived that is there or has run here, and maybe a
    // "problem"; any other word only asks for the lists, "tasks" also for the name of each that has failed.
    QJsonObject command(const QStringList& words);
    static constexpr char HasAllArrived[] = "hasAllArrived";
    // In the same answer: how many transfers are paused, or 0 if anything else hasn't arrived either.
    static constexpr char OnlyPaused[] = "onlyPaused";

    // Shows them until all have ended. Paused ones are waited for only when they were put or got here. Throws
    // a failure when something of that didn't arrive or, where nothing was, anything that has run.
    void follow();

private:
    using Task = tasks::Task;
    using Tasks = QVector<Task>;
    using Ask = std::function<void()>;
    static constexpr int TickMs = 250;

    // host/transfers_requests.cpp
    void watch(const Tasks& tasks);
    void watchAgain(const Tasks& known);
    void startHeld();
    // isOfLibrary: the request goes to the library, which may know of it when the process ends in the middle.
    void await(const std::function<int()>& request, const QString& about, bool isOfLibrary = true);
    [[noreturn]] void leaveRequest(bool isOfLibrary);
    void takeRest(const Ask& ask);
    void watchClassic(const std::function<Tasks()>& find, const Ask& ask);
    void watchNew(int count, const Ask& ask);
    Tasks goneOf(const QVector<QString>& paths) const;
    QVector<CloudH5DownloadRequest> missingOf(const QVector<RemoteDrive::Item>& items, const QString& folder);
    void noteFormer(const QString& path);

    // host/transfers_commands.cpp
    static bool isForAll(const QStringList& names);
    void note(const QString& verb, const Tasks& chosen);
    QJsonObject answer() const;

    static void endProcessWork();
    bool endWork();
    Failure interrupted(bool isAllAskedFor);
    QStringList adviceOnMissing();
    QStringList adviceOnArrived() const;
    bool reportEnded();
    bool reportDeleted(const Workplace::Answer& obey);
    void report(const Task& task);
    static void reportPresent(const RemoteDrive::Item& item, const QString& localName);
    struct Folder {
        qint64 size = 0;        // of what has arrived
        QSet<QString> missing;  // lsids of what has ended without that
    };
    Folder* folderOf(const Task& task);
    void reportFolders() const;
    QString nameAtService(const CloudFileBase& sent) const;

    Workplace place;
    TransferNotes notes;
    const RemoteDrive* askedDrive = nullptr;  // of what this process was asked for
    RemoteDrive::Item targetFolder;           // where things were put
    QMap<QString, QString> cloudNames;        // of downloads, by id; on this disk they may get a number
    QMap<QString, FileStamp> former;          // by path: files that a download may replace
    bool wouldComeTwice = false;              // something that has arrived, if the same command is said again
    EarlierArrivals earlier;                  // of folders that were put again
    QSet<QString> asked;                      // lsids of what this process was asked for
    QMap<QString, Task> watched;              // by lsid: whatever has run here and hasn't ended yet
    QMap<QString, Folder> folders;            // by path: those asked for that have no task, but one for each file
    QSet<QString> givenUp;                    // lsids of those in which somebody has stopped something
    QSet<QString> held;  // of what was asked for again: lsids of those that start after the request
    std::function<Tasks()> findMade = [] { return Tasks(); };  // what the library has made of the request so far
    // What has ended here without arriving, by lsid; without one: what became no task.
    QMap<QString, Failure::ExitCode> missing;
};
