#pragma once
// The transfers of the user. The library does the work. This class gives it the requests, watches the tasks and passes
// on the user's commands. Only one process at a time can have a Transfers object: see host/workplace.h.
#include <QDeadlineTimer>
#include <QMap>
#include <QSet>
#include <atomic>
#include <functional>

#include "base/async/threadpool.h"
#include "cache/taskbook.h"
#include "host/earlierarrivals.h"
#include "host/failure.h"
#include "host/outage.h"
#include "host/remotedrive.h"
#include "host/transfernotes.h"
#include "host/workplace.h"
#include "platform/filetruth.h"

class Transfers {
public:
    Transfers();  // loads the tasks that earlier processes have left; none of them runs yet
    // Ends the background work of the process, and also reports what still arrives meanwhile. Otherwise the user may
    // request these files again and have them twice.
    ~Transfers();

    // Lets the loaded tasks run. Calls `atFirst` before that, while none of them runs.
    void goOn(const std::function<void()>& atFirst = [] {});
    // Upload or download, and let the loaded tasks run, too. If a file or folder is being transferred already, that
    // goes on, and there is no second transfer. The drive must exist as long as this object.
    void put(const RemoteDrive& drive, const QStringList& paths, const RemoteDrive::Item& folder);
    void get(const RemoteDrive& drive, const QVector<RemoteDrive::Item>& items, const QString& folder);

    // Carries out words[0]: "pause", "start", "stop" or "clear". The other words are numbers or names of tasks. Without
    // any, the command is for all tasks. Returns the lists (host/tasklist.h) with HasAllArrived, OnlyPaused and, if
    // something went wrong, a text "problem". If words[0] is "tasks", the lists also name each failed file.
    QJsonObject command(const QStringList& words);
    static constexpr char HasAllArrived[] = "hasAllArrived";  // key in the answer: true if all files have arrived
    // Key in the answer: the number of paused transfers. But it is 0 if others still run, have failed or were stopped.
    static constexpr char OnlyPaused[] = "onlyPaused";

    // Shows the transfers until all have ended or are paused. If the service can't be reached, waits and goes on. Throws
    // a Failure if a transfer has failed or was stopped. After put() or get(), this also waits for paused transfers of
    // that request, and throws no Failure for other transfers.
    void follow();

private:
    using Task = tasks::Task;
    using Tasks = QVector<Task>;
    using Ask = std::function<void()>;
    static constexpr int TickMs = 250;

    // ---- In host/transfers_requests.cpp
    void watch(const Tasks& tasks);
    void watchAgain(const Tasks& known);
    void startHeld();
    // Runs `request` on a thread of its own and waits for it.
    void await(const std::function<int()>& request, const QString& about);
    [[noreturn]] void leaveRequest();
    void askAndWatch(const Ask& ask, int count = 0);
    void watchClassic(const std::function<Tasks()>& find, const Ask& ask);
    void watchNew(int count, const Ask& ask);
    Tasks goneOf(const QVector<QString>& paths, Tasks& unmounted) const;
    QVector<CloudH5DownloadRequest> missingOf(const QVector<RemoteDrive::Item>& items, const QString& folder);
    void noteFormer(const QString& path);

    // ---- In host/transfers_commands.cpp
    static bool isForAll(const QStringList& names);
    void note(const QString& verb, const Tasks& chosen);
    void forgetArrived(const Tasks& stopped);
    QJsonObject answer() const;

    static void endProcessWork();
    bool endWork();
    Failure interrupted(bool isAllAskedFor);
    QStringList adviceOnMissing();
    QStringList adviceOnArrived() const;
    bool reportEnded();
    bool reportDeleted(const Workplace::Answer& obey);
    void report(const Task& task);
    void reportUploaded(const Task& task);
    void reportMadeAgain(const Task& top) const;
    static void reportPresent(const RemoteDrive::Item& item, const QString& localName);
    struct Folder {
        qint64 size = 0;        // of the files that have arrived
        QSet<QString> missing;  // lsids of the files that have failed or were stopped
        int failures = 0;       // more than MostReasons aren't printed
    };
    Folder* folderOf(const Task& task);
    void reportFolders() const;
    bool isAnswerUseless() const;
    void askInBackground(const std::function<void()>& job);
    bool isAsking(int limitMs) { return !m_questions.waitForIdle(std::chrono::milliseconds(limitMs)); }
    QString nameAtService(const CloudFileBase& sent, const RemoteDrive::Item& folder) const;

    Workplace m_place;
    TransferNotes m_notes;
    const RemoteDrive* m_askedDrive = nullptr;  // the drive of put() or get()
    RemoteDrive::Item m_targetFolder;           // the cloud folder of put(); null for get()
    QMap<QString, QString> m_cloudNames;        // names of downloads in the cloud, by id; the local names may differ
    QMap<QString, FileStamp> m_former;          // by path: stamps of local files that a download may replace
    std::atomic<bool> m_wouldComeTwice{false};  // if the user types the same command again, something is copied twice
    EarlierArrivals m_earlier;                  // files that an interrupted put() of the same folders has uploaded
    QSet<QString> m_asked;                      // lsids of the tasks for put() or get()
    QMap<QString, Task> m_watched;              // by lsid: requested and running tasks whose end isn't reported yet
    QMap<QString, Folder> m_folders;            // requested folders in the classic tree (they have no tasks), by path
    QSet<QString> m_goneBefore;                 // lsids of uploads that had failed before because their files were gone
    QSet<QString> m_givenUp;                    // lsids of tasks in which the user has stopped or cleared something
    QDeadlineTimer m_lastAnswer;                // until when stopped uploads wait for the service if all else has ended
    QSet<QString> m_held;                       // lsids of paused and failed tasks that startHeld() has to start
    Outage m_outage;
    std::function<Tasks()> m_findMade = [] { return Tasks(); };  // returns the tasks for the current request
    // Exit codes of what hasn't arrived, by lsid. The empty lsid stands for what has no task, such as refused files and
    // files that were deleted in the cloud.
    QMap<QString, Failure::ExitCode> m_missing;
    // Runs the jobs of askInBackground(). It has only one thread, because no other may use m_askedDrive at the same
    // time. It must be the last member: the thread uses the others.
    ThreadPool m_questions{0, 1, 1000, "questions"};
};
