#pragma once
// Sets of tasks' lsids for those who only want to know whether a task is among them: uploads and downloads that
// somebody has in hand, and uploads that failed on a limit of the account. Any thread; each has a lock of its own.
#include <QObject>
#include <QSet>
#include <QString>

#include "base/api.h"
#include "base/async/guarded.h"

class CLOUD_API TaskIdSet : public QObject {
public:
    void add(const QString& lsid) { m_lsids->insert(lsid); }
    void remove(const QString& lsid) { m_lsids->remove(lsid); }
    bool find(const QString& lsid) const { return m_lsids->contains(lsid); }
    QSet<QString> get() const { return m_lsids.get(); }
    void clear() { m_lsids->clear(); }

protected:
    TaskIdSet() = default;

private:
    Guarded<QSet<QString>> m_lsids;
};

class CLOUD_API UploadingTaskCache : public TaskIdSet {
public:
    static UploadingTaskCache* instance();
    void remove(const QString& lsid);  // a pausing task is held from now on
};

class CLOUD_API DownloadingTaskCache : public TaskIdSet {
public:
    static DownloadingTaskCache* instance();
    void remove(const QString& lsid);  // as above
};

class CLOUD_API UploadLimitFailTaskCache : public TaskIdSet {
public:
    static UploadLimitFailTaskCache* instance();
    QSet<QString> getData() const { return get(); }
};
