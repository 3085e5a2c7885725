#pragma once
// One file's way down: from its task to its place on the disk. What has come of an earlier run isn't fetched again, as
// long as the service still has the same content.
//
// Where the address comes from differs between drives and APIs: that is the origin's affair. A run works on the thread
// of its caller, which has the task's run; what it finds out goes to that run's store.
#include <QMap>
#include <limits>

#include "base/records/cloudfile.h"
#include "cache/taskrun.h"
#include "schedule/arrival.h"
#include "transfer/downloadinprogress.h"

class DownloadOrigin {
public:
    virtual ~DownloadOrigin() = default;

    virtual void begin() = 0;      // of an attempt: what the last one has used may be what was wrong
    virtual qint64 connect() = 0;  // before each of the next: a client that is logged in, as far as there is none
    // One request. The source comes as the task knows it, and goes as the service tells it.
    virtual qint64 find(const CloudFile& file, QString& url, DownloadSource& source) = 0;
    // What the address wants beside the usual, such as a login.
    virtual QMap<QString, QString> headers(const QString& /*url*/) const { return {}; }
    virtual bool allowsSlices() const { return true; }
    // How often the service may be asked for the bytes of a file that isn't cut into slices, in all attempts together.
    virtual int mostFetches() const { return std::numeric_limits<int>::max(); }
    virtual bool hasOtherAddress() const { return false; }  // which may know a file that the last one doesn't
    virtual void hasFailed(qint64 /*code*/) {}              // an attempt; another follows

    // What a host may want to hear. The local file is ready for the bytes from the last address:
    virtual void begins(const CloudFile& /*file*/) {}
    virtual void hasArrived(const CloudFile& /*file*/) {}            // all of it; its place may still be refused
    virtual void end(const CloudFile& /*file*/, qint64 /*code*/) {}  // of the whole download
};

class DownloadRun {
public:
    // With somebody to tell, the end of a small file's run may be left to the queue that waits for the disk.
    DownloadRun(const TaskRunPtr& run, const QSharedPointer<CloudFile>& file, DownloadOrigin& origin,
                const TellEnds& tellEnds = {});

    // 0: it stands in its place, and the task says where; whoever has the run ends it.
    qint64 go();

private:
    TaskStore& store() const { return m_run->store(); }
    bool isStopped() const { return m_run->isRevoked(); }
    bool isSliced() const;
    bool hasRoom() const;
    qint64 tryAll();
    qint64 attempt();

    // ---- the address, and what it leads to ----
    qint64 findAddress();
    qint64 askForAddress(const char* problem);
    qint64 refreshAddress(QString& newUrl);
    qint64 lookOnceMore();

    // ---- the bytes ----
    qint64 receive();
    void saveProgress(qint64 bytes);
    void reach(qint64 bytes);
    void beginTransfer(qint64 alreadyThere);
    void countFetch();
    bool mayFetchAgain() const;
    bool receiveAtOnce(DownloadInProgress& download);
    qint64 receiveSlices(DownloadInProgress& download);
    qint64 receiveStream(DownloadInProgress& download);
    qint64 receiveFrom(qint64 offset, DownloadInProgress& download);

    const TaskRunPtr m_run;
    const QSharedPointer<CloudFile> m_file;
    DownloadOrigin& m_origin;
    const TellEnds m_tellEnds;
    const QString m_lsid, m_folder, m_partialPath, m_finalPath;
    int m_fetches = 0;  // as mostFetches() counts them

    // Of the present attempt:
    int m_tries = 0;           // of these fetches
    bool m_isSmall = false;    // and its folder is known to be good
    bool m_hasAddress = true;  // false: the service was asked in vain
    QString m_url;
    DownloadSource m_source;
};
