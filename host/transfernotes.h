#pragma once
// Remembers which transfers the user has stopped, and which requests were interrupted before the library had made tasks
// for them. Their files haven't arrived, but no list of the library shows them. Without these notes, the command
// "tasks" would succeed. Each account has a file of notes beside the databases.
#include <QJsonArray>
#include <QJsonObject>
#include <QSet>

#include "host/tasklist.h"

class TransferNotes {
public:
    using Tasks = QVector<TaskKeeper::Task>;
    TransferNotes();  // reads the notes of the account that is logged in
    bool save();      // false if the file can't be written

    // Call ask() for each file and folder before it is requested; `id` is a download's sid. After the request call
    // haveAsked(). If the library has taken everything, this deletes older notes about these files and folders.
    void ask(cloudcore::ListType kind, const QString& path, const QString& id = {});
    void haveAsked(bool isAllTaken);
    bool isAsking() const { return m_isAsking; }
    // Call this after ask(), before the library gets the request. `names` has the paths of uploads, or the ids of
    // downloads, that have no task yet. Until haveAsked(), the file of notes calls them interrupted. So if the process
    // is killed, the next one knows of them. Another call replaces `names`.
    void expect(const QVector<QString>& names, TaskKeeper::Kind kind);
    // Deletes the notes of interrupted requests for which the library had made tasks after all. Call this when the
    // tasks are loaded.
    void forgetTaken();

    const QJsonArray& stopped() const { return m_stopped; }  // rows for tasklist::read()
    // Returns whether the user has stopped this task, or something in this folder. An interrupted request doesn't
    // count: it may be a later one for the same files, and says nothing about this task.
    bool hasStoppedIn(const TaskKeeper::Task& task) const;
    // Notes the tasks that the user stops. Call it and save() before the tasks are stopped, as the process may be
    // killed in between. Files in a folder that is noted get no notes of their own.
    void addStopped(const Tasks& chosen);
    void forget(const Tasks& files);  // deletes the notes of these files
    // Notes the requested files and folders if the library may still be scanning them. Call this before everything is
    // stopped: the stop also ends the scans, so afterwards this may note nothing.
    void addUnfound();
    void clear() { m_stopped = m_before = {}; }
    // Deletes the notes with these names. `unknown` has the names that fit no task. Those that fit a note are removed
    // from it.
    void clear(const QStringList& names, QStringList& unknown);

private:
    void add(const QJsonArray& rows);  // without those that lie in a folder that is noted

    const QString m_place;
    QJsonArray m_asked, m_stopped;
    QJsonArray m_expected;  // the rows of m_asked that expect() has chosen
    QJsonArray m_before;    // notes that expect() took out of m_stopped; haveAsked() puts them back after a refusal
    bool m_isAsking = false;
    mutable QJsonArray m_known;  // what m_stopped was when hasStoppedIn() made m_keys of it
    mutable QSet<QString> m_keys;
};
