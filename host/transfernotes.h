#pragma once
// What the library's lists forget of transfers that haven't arrived: what a person has stopped, and which files and folders
// here couldn't go up, as they may get other names. Noted for each account beside the library's tasks.
#include <QJsonArray>
#include <QJsonObject>
#include <functional>

#include "host/tasklist.h"

class TransferNotes {
public:
    using Task = TaskKeeper::Task;
    using Tasks = QVector<Task>;
    TransferNotes();  // of the account that is logged in
    bool save();      // false: there is no room for it

    // The library is about to be asked for a file or a folder, which has this id at the service; it has answered. When it has
    // taken all, what was stopped of them before counts no more.
    void ask(tasklist::Kind kind, const QString& path, const QString& id = {});
    void haveAsked(bool isAllTaken);

    // ---- What was stopped, in rows for host/tasklist.h
    const QJsonArray& stopped() const { return m_stopped; }
    bool hasStoppedIn(const Task& task) const;
    void addStopped(const Tasks& chosen);     // before that happens
    void addUnfound();                        // the same of what has no tasks yet
    void addUntaken(const Tasks& taken);      // the same when the process ends while the library is being asked
    void forgetArrived(const Tasks& chosen);  // afterwards: some may have been faster
    void clear() { m_stopped = {}; }
    // By their tasks or by name; what has one of the names is no longer unknown.
    void clear(const Tasks& chosen, const QStringList& names, QStringList& unknown);

    // ---- What couldn't go up
    void noteFailed(const Tasks& uploads);  // all of them
    // Whose files and folders aren't here any more, but have been asked for under other names.
    Tasks renamed(const Tasks& uploads) const;
    static bool isGone(const QString& path);  // false also if the disk can't tell

private:
    void forget(const std::function<bool(const QJsonObject& row)>& isMeant);

    const QString m_place;
    QJsonArray m_asked, m_stopped;
    bool m_isAsking = false;
    QJsonObject m_failed;  // by path: what was there, whatever it is called
};
