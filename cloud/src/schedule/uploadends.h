#pragma once
// Ends uploads that were handled together, and writes their rows together. Only the destructor tells the host, because
// a hook of the host may take long, or wait for one of the other uploads.

#include "base/results.h"
#include "cache/taskrun.h"

class UploadEnds {
public:
    // isListedLater: the service's lists show the files a moment later, so pages are told later, too.
    explicit UploadEnds(bool isListedLater = false) : m_isListedLater(isListedLater) {}
    ~UploadEnds();
    Q_DISABLE_COPY(UploadEnds)
    void end(const QVector<TaskRunPtr>& runs, qint64 code);
    // Ends uploads with a success: the service has all bytes. Files that have changed here meanwhile are sent again.
    void endSent(const QVector<TaskRunPtr>& runs);
    // Uploads a file again, in one of three cases:
    // - The local file was changed while it was sent. If the service has a half-written state, it is replaced.
    // - Somebody may have changed the file at the service that was to be replaced. Then a second file is created there.
    // - ParentMissing: the file's folder was deleted at the service meanwhile. The new upload has it made again, unless
    //   the user has chosen this folder as the target. Then the upload fails.
    // From the third time in a row on, the upload fails with this code instead.
    void sendAgain(const TaskRunPtr& run, qint64 code = result::FileChanged);
    // Returns whether the local file has changed since it was sent. False if it was deleted: then the service has the
    // only copy.
    static bool hasChanged(const CloudFileBase& task);

private:
    struct Ended {
        CloudFileBasePtr task;
        qint64 code;
        Ending ending;
    };
    const bool m_isListedLater;
    QVector<Ended> m_ended;
};
