#pragma once
// Sets of tasks' lsids for those who only want to know whether a task is among them: uploads and downloads that
// somebody has in hand, and uploads that failed on a limit of the account. Any thread; each has a lock of its own.
#include <QObject>
#include <QReadWriteLock>
#include <QSet>
#include <QString>

#include "base/api.h"

class CLOUD_API UploadingTaskCache : public QObject {
public:
    static UploadingTaskCache* instance();
    void add(const QString& lsid);
    void remove(const QString& lsid);  // a pausing task is held from now on
    bool find(const QString& lsid) const;
    QSet<QString> get() const;
    void clear();

private:
    UploadingTaskCache() = default;
    mutable QReadWriteLock m_lock;
    QSet<QString> m_lsids;
};

class CLOUD_API DownloadingTaskCache : public QObject {
public:
    static DownloadingTaskCache* instance();
    void add(const QString& lsid);
    void remove(const QString& lsid);  // as above
    bool find(const QString& lsid) const;
    QSet<QString> get() const;

private:
    DownloadingTaskCache() = default;
    mutable QReadWriteLock m_lock;
    QSet<QString> m_lsids;
};

class CLOUD_API UploadLimitFailTaskCache : public QObject {
public:
    static UploadLimitFailTaskCache* instance();
    void add(const QString& lsid);
    void remove(const QString& lsid);
    bool find(const QString& lsid) const;
    QSet<QString> getData() const;
    void clear();

private:
    UploadLimitFailTaskCache() = default;
    mutable QReadWriteLock m_lock;
    QSet<QString> m_lsids;
};
