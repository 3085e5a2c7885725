#pragma once
// Three sets of tasks, by lsid: uploads that a worker handles now, downloads that a worker handles now, and uploads
// at the top that were above the account's size limit at the login. Any thread may call any member.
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
    cloudcore::Guarded<QSet<QString>> m_lsids;
};

class CLOUD_API UploadingTaskCache : public TaskIdSet {
public:
    static UploadingTaskCache* instance();
    void remove(const QString& lsid);  // also: if the file is pausing and has no run, it is paused now
};

class CLOUD_API DownloadingTaskCache : public TaskIdSet {
public:
    static DownloadingTaskCache* instance();
    void remove(const QString& lsid);  // also: if the file is pausing and has no run, it is paused now
};

class CLOUD_API UploadLimitFailTaskCache : public TaskIdSet {
public:
    static UploadLimitFailTaskCache* instance();
    QSet<QString> getData() const { return get(); }
};
