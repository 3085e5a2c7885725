#pragma once
// Downloads one file for its task and puts it in its place on the local disk. Bytes of an earlier run aren't fetched
// again if they are known to belong to the service's present content.
//
// A DownloadOrigin gets the file's address, which differs between drives and APIs. The calling thread has the task's
// run.
#include <QMap>
#include <limits>

#include "base/records/cloudfile.h"
#include "cache/taskrun.h"
#include "schedule/arrival.h"
#include "transfer/downloadinprogress.h"

class DownloadOrigin {
public:
    virtual ~DownloadOrigin() = default;

    // Called before each attempt. The origin forgets its client, which may have caused the failure of the last attempt.
    virtual void begin() = 0;
    virtual qint64 connect() = 0;  // called before find(): makes sure that a client is logged in
    // Asks the service for the file's address. `source` describes the content: first as the task knows it, after the
    // call as the service has last described it.
    virtual qint64 find(const CloudFile& file, QString& url, DownloadSource& source) = 0;
    // Returns further headers that a request to this address needs, such as a login.
    virtual QMap<QString, QString> headers(const QString& /*url*/) const { return {}; }
    virtual bool allowsSlices() const { return true; }
    // Returns how often all attempts together may request the bytes of a file that isn't downloaded in slices.
    virtual int mostFetches() const { return std::numeric_limits<int>::max(); }
    // Returns whether the file has another address, to be tried if the last one answers that there is no such file.
    virtual bool hasOtherAddress() const { return false; }
    virtual void hasFailed(qint64 /*code*/) {}  // an attempt has failed; another may follow

    // In these functions, an origin can tell the host how the download goes.
    virtual void begins(const CloudFile& /*file*/) {}      // called before bytes are requested, maybe several times
    virtual void hasArrived(const CloudFile& /*file*/) {}  // all bytes are here; the file doesn't have its name yet
    virtual void end(const CloudFile& /*file*/, qint64 /*code*/) {}  // called after the last attempt
};

class DownloadRun {
public:
    // With tellEnds, go() may return when a small file's bytes are here. A queue then saves and names the file
    // (schedule/arrival.h), ends the run and calls tellEnds.
    DownloadRun(const TaskRunPtr& run, const QSharedPointer<CloudFile>& file, DownloadOrigin& origin,
                const TellEnds& tellEnds = {});

    // Returns 0 when the file is in its place and the task knows the path, or when the queue has taken it. The caller
    // ends the run, unless the queue has it.
    qint64 go();

private:
    TaskStore& store() const { return m_run->store(); }
    bool isStopped() const { return m_run->isRevoked(); }
    bool isSliced() const;
    bool hasRoom() const;
    qint64 tryAll();
    qint64 attempt();

    // ---- the address ----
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
    int m_fetches = 0;  // requests for the bytes, also of earlier attempts; at most mostFetches()

    // Of the current attempt:
    int m_tries = 0;           // requests for the bytes
    bool m_isSmall = false;    // the file is small, and takesSmallFiles() has accepted its folder
    bool m_hasAddress = true;  // false: the last request for an address has failed
    QString m_url;
    DownloadSource m_source;
};
