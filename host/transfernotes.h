#pragma once
// What was stopped hasn't arrived, but the library's lists forget it. Noted for each account beside the library's tasks.
#include <QJsonArray>
#include <QJsonObject>

#include "host/tasklist.h"

class TransferNotes {
public:
    using Tasks = QVector<TaskKeeper::Task>;
    TransferNotes();  // of the account that is logged in
    bool save();      // false: there is no room for it

    // The library is about to be asked for a file or a folder, a download by its id; it has answered. When it has taken all, what was stopped of
    // them before counts no more.
    void ask(tasklist::Kind kind, const QString& path, const QString& id = {});
    void haveAsked(bool isAllTaken);

    const QJsonArray& stopped() const { return m_stopped; }  // in rows for host/tasklist.h
    bool hasStoppedIn(const TaskKeeper::Task& task) const;
    // Before that happens: a kill may come between. What lies in a folder counts with that.
    void addStopped(const Tasks& chosen);
    void addUnfound();                    // the same of what has no tasks yet
    void addUntaken(const Tasks& taken);  // the same when the process ends while the library is being asked
    void clear() { m_stopped = m_before = {}; }
    void clear(const QStringList& names, QStringList& unknown);  // what has one of the names is no longer unknown

private:
    void add(const QJsonObject& row);

    const QString m_place;
    QJsonArray m_asked, m_stopped;
    QJsonArray m_before;  // what was stopped of that which is being asked for again
    bool m_isAsking = false;
};
