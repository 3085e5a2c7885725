#pragma once
// The user's transfers. The library gets files and folders as tasks, keeps them and works through them by
// itself; here they are handed over, watched and commanded. One process at a time has them.
#include <QMap>
#include <QSet>
#include <functional>

#include "cache/taskbook.h"
#include "host/failure.h"
#include "host/remotedrive.h"
#include "host/workplace.h"

class Transfers {
public:
    Transfers();  // with the tasks that were left; none of them runs yet

    // With what was under way when the last process ended. Nothing of the disk's has moved yet when it is called.
    void goOn(const std::function<void()>& atFirst = [] {});
    // These go on as well, as long as the drive lives. What is on its way already isn't taken twice.
    void put(const RemoteDrive& drive, const QStringList& paths, const RemoteDrive::Item& folder);
    void get(const RemoteDrive& drive, const QVector<RemoteDrive::Item>& items, const QString& folder);

    // "pause", "start", "stop" or "clear", with the numbers or names of tasks or for all of them. Answers
    // with the lists (host/tasklist.h), whether all has arrived that is there or has run here, and maybe a
    // "problem"; any other word only asks for the lists.
    QJsonObject command(const QStringList& words);
    static constexpr char HasAllArrived[] = "hasAllArrived";

    // Shows them until all have ended. Paused ones are waited for only when they were put or got here. Throws
    // a failure when something of that didn't arrive or, where nothing was, anything that has run.
    void follow();

private:
    using Task = QSharedPointer<CloudFileBase>;
    void watch(const Task& task);
    template <class Ask>
    void takeRest(const Ask& ask, const std::function<bool()>& watchIt);
    template <class Ask>
    void watchClassic(const QStringList& paths, const Ask& ask);
    template <class Ask>
    void watchNew(int count, const Ask& ask);
    void watchAgain(const RemoteDrive& drive, const QVector<Task>& tasks);
    void note(const QString& verb, const QVector<Task>& chosen);
    QJsonObject answer() const;
    bool reportEnded();
    void report(const Task& task);

    Workplace place;
    const RemoteDrive* targetDrive = nullptr;  // where things were put
    RemoteDrive::Item targetFolder;
    QSet<QString> asked;          // lsids of what this process was asked for
    QMap<QString, Task> watched;  // by lsid: whatever has run here and hasn't ended yet
    QSet<QString> givenUp;        // lsids of those in which somebody has stopped something
    // What has ended here without arriving, by lsid; without one: what became no task.
    QMap<QString, Failure::ExitCode> missing;
};
