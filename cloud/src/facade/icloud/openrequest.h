#pragma once
// A request to the classic façade while it looks for what is to be transferred, down to its last folder.
//
// This façade has no tasks for folders. So whatever still has to be looked into is noted beside the tree: before a request
// begins, and for each folder when the one above it has been read, in one step with the entries of its files. What remains
// of that when the process is killed, or the account leaves, is looked into after the next login.
#include <functional>
#include <memory>

#include "cache/taskbook.h"
#include "db/openscans.h"

class OpenRequest {
public:
    using Scans = QVector<OpenScan>;

    explicit OpenRequest(Direction direction);
    // Goes on with one that was broken off. The account whose it is may leave before: its era tells.
    OpenRequest(Direction direction, const QString& key, Era era);
    // What it hasn't come to is given up with it: whoever asked has been told. Not so if it is broken off, if the disk was
    // full, so that no list can show what is missing, or if it goes on without anybody who would be told.
    ~OpenRequest();
    OpenRequest(const OpenRequest&) = delete;
    OpenRequest& operator=(const OpenRequest&) = delete;

    static QStringList leftOf(int account, Direction direction);  // by their keys
    // Of all that is on its way, or still to be looked into.
    static QVector<QString> localPaths(int account, Direction direction);
    static void giveUpAll(int account, Direction direction);
    // Everything has been paused, or started: that holds for what is still to be found, too.
    static void holdAll(int account, Direction direction, bool isHeld);
    static void writeDue();  // what a full disk has kept; it counts all the same

    // Held by each request, and by whoever is about to go on with one.
    static std::shared_ptr<void> search();
    static bool isAnySearching();

    Era era() const { return m_era; }
    bool isWanted() const;  // false: everything has been stopped, the account leaves, or the façade ends
    // Why nobody answered: who asked would wait as long for each folder more. What goes on by itself has time, and the service may
    // be back in a moment: a person would have to start each folder that it gives up.
    qint64 outOfReach() const { return m_outOfReach; }
    void hasFailed(qint64 code);  // what may go well after the next login isn't given up unheard

    Scans left();  // none if somebody else goes on with it
    // What comes next, in place of what has been looked into. Without room for the notes the request goes on without them.
    void replace(const OpenScan& done, Scans& found);  // in the transaction that stores the entries
    static void reach(const OpenScan& due, int node);  // the same of a part of them: the rest is still due
    // Has the entries added, which wait for a person if everything has been paused since.
    int admit(const QVector<CloudFileBasePtr>& entries, const std::function<int()>& add) const;
    void goOn(const OpenScan& done, Scans& found);  // where there are none; nothing happens once it isn't wanted

private:
    bool isHeld() const;
    const std::shared_ptr<void> m_search = search();  // ends last, when the notes are right
    const Direction m_direction;
    const Era m_era;
    const QString m_key;
    const bool m_hasListener;
    bool m_isMine = true;
    bool m_mayGoWellLater = false;
    bool m_isDiskFull = false;
    qint64 m_outOfReach = 0;
};
