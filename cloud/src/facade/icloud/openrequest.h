#pragma once
// An upload or download request of the classic façade, until it has looked into all its folders.
//
// The classic façade has no tasks for folders that are still to be scanned, but a row for each in the table of open
// scans (db/openscans.h). The transaction that adds the last transfers of a folder also deletes its row, and adds rows
// for the folders in it. So after a crash or a logout, the next login can continue the request.
#include <functional>
#include <memory>

#include "cache/taskbook.h"
#include "db/openscans.h"

class OpenRequest {
public:
    using Scans = QVector<OpenScan>;

    explicit OpenRequest(Direction direction);
    // For a request whose result no caller waits for. `key` names the request in the table of open scans. To continue
    // an old request after a login, pass a key that leftOf() has returned.
    OpenRequest(Direction direction, const QString& key, Era era);
    // Deletes the rows that are left, except in three cases, in which the next login continues the request:
    //  - The request was interrupted: isWanted() is false.
    //  - The local disk was full, so no list shows what is missing.
    //  - No caller waits for the result, and a later try may succeed.
    ~OpenRequest();
    OpenRequest(const OpenRequest&) = delete;
    OpenRequest& operator=(const OpenRequest&) = delete;

    static QStringList leftOf(int account,
                              Direction direction);  // the keys of the requests that still have scans to do
    // Returns the local paths of all unfinished transfers and of all open scans.
    static QVector<QString> localPaths(int account, Direction direction);
    // Carries out a "pause all", "start all" or "stop all" for the files that open requests would find later.
    static void changeAll(int account, Direction direction, openscans::Change change);
    // Call this before the user's pause or stop of these uploads is carried out. If the scan of their folder is
    // interrupted and repeated later, it doesn't add them again: see notLeftOut().
    static void leaveOut(const QVector<CloudFileBasePtr>& uploads);

    // A thread that looks for files to transfer keeps the result of search() meanwhile, and so does each OpenRequest.
    // isAnySearching() returns whether anybody still keeps one.
    static std::shared_ptr<void> search();
    static bool isAnySearching();

    Era era() const { return m_era; }
    bool isWanted() const;  // false after a "stop all" or a logout, and when the façade ends
    // Returns an error if the service couldn't be reached for an earlier file or folder of this request, else 0. The
    // other folders then fail with this error at once, because the caller would wait for a time-out at each. If no
    // caller waits for the result, this always returns 0, so that each folder is tried.
    qint64 outOfReach() const { return m_outOfReach; }
    void hasFailed(qint64 code);  // notes why something has failed, for outOfReach() and the destructor

    Scans left();  // the rows that are left; none if another thread works on this request
    // Deletes the row of the scan `done`, which has ended, and adds rows for the scans `found`. Call this in the
    // transaction that adds the transfers. If the local disk is full, the request goes on without the rows.
    void replace(const OpenScan& done, Scans& found);
    // Returns those of the files that the user hasn't paused or stopped since the scan of their folder began.
    QVector<CloudFileBasePtr> notLeftOut(const OpenScan& scan, const QVector<CloudFileBasePtr>& files) const;
    // Adds these transfers by calling add(), and returns its code. After a "pause all" they are added as paused.
    int admit(const QVector<CloudFileBasePtr>& entries, const std::function<int()>& add) const;
    // Like replace(), but for changes without new transfers. Does nothing if isWanted() is false.
    void goOn(const OpenScan& done, Scans& found);

private:
    const std::shared_ptr<void> m_search = search();  // keeps isAnySearching() true until the destructor has run
    const Direction m_direction;
    const Era m_era;
    const QString m_key;
    const bool m_hasListener;
    bool m_isMine = true;
    bool m_maySucceedLater = false;
    bool m_isDiskFull = false;
    qint64 m_outOfReach = 0;
};
