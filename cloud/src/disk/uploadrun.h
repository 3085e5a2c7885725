#pragma once
// One file's way up: from its task to its last byte. It ends when the service has all bytes, when it turns out to
// need none, or with the code of what went wrong.
//
// An upload that was begun goes on where it stood, if the local file is still the same and the service still knows
// the upload. Otherwise a new one is made, and only then the old one is forgotten. The run works on the thread of
// its caller, which has the task's run.
#include <QMap>

#include "base/records/cloudfile.h"
#include "cache/taskrun.h"
#include "net/pds/cloudnetpdsbase.h"
#include "platform/filetruth.h"
#include "transfer/slicequeue.h"

class UploadRun {
public:
    using Params = QMap<QString, QString>;  // of a shared space: its id and the name of its hash

    UploadRun(const TaskRunPtr& run, const QSharedPointer<CloudFile>& file,
              const QSharedPointer<CloudNetPDSBase>& net, const Params& params);

    // 0: everything has arrived, or the service had the file under its name; RapidUpload: it had the content.
    qint64 go();
    bool isAtService() const { return m_isAtService; }  // nothing is left to be reported
    CloudNetUploadPDSResponse& response() { return m_response; }

private:
    qint64 attempt();
    bool isStopped() const { return m_run->isRevoked(); }
    void setStage(int stage);
    static bool saysForgotten(qint64 code);

    // ---- which upload (uploadrun_urls.cpp) ----
    qint64 measure();
    qint64 resume();
    bool hasSameContent();
    qint64 askForEnd();
    qint64 create();
    CloudNetUploadRequestPDSParam describe();
    qint64 findGroupPost(CloudNetUploadRequestPDSParam& request);
    qint64 askForUpload(CloudNetUploadRequestPDSParam& request);
    qint64 findUnheard(CloudNetUploadRequestPDSParam& request);
    qint64 makeFolderAnew();
    void keepUpload();
    void finishWithoutTransfer(int stage);
    qint64 fetchAddresses(bool allExpired);
    qint64 fetchAddressesPatiently(bool allExpired);
    void forget();

    // ---- its bytes ----
    qint64 sendParts();
    qint64 sendWhole();
    qint64 sendPatiently(const QString& cdnAddress);
    void reach(qint64 bytes);

    const TaskRunPtr m_run;
    const QSharedPointer<CloudFile> m_file;
    const QString m_lsid, m_path;
    const QSharedPointer<CloudNetPDSBase> m_client;
    const Params m_params;

    FileStamp m_stamp;  // of the local file that is being sent
    CloudNetUploadPDSResponse m_response;
    SliceUploadQueue m_parts;
    bool m_isSliced = false;
    bool m_isStale = false;  // what was begun is of another content, or the service doesn't know it any more
    bool m_isAtService = false;
};
