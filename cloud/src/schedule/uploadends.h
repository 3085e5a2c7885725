#pragma once
// The end of uploads that were handled together: their rows are written together. The host hears of them when all have
// ended, at the end of this object's life: it may take its time, and wait for the others meanwhile.

#include "cache/taskrun.h"

class UploadEnds {
public:
    // isListedLater: the service's lists show the files in a moment, and pages look only then.
    explicit UploadEnds(bool isListedLater = false) : m_isListedLater(isListedLater) {}
    ~UploadEnds();
    Q_DISABLE_COPY(UploadEnds)
    void end(const QVector<TaskRunPtr>& runs, qint64 code);
    // The service has their files.
    void endSent(const QVector<TaskRunPtr>& runs);
    // The local file has been saved while it went up, so what was sent may be half of what somebody was writing. It goes up
    // once more, in the place of that. Or somebody else has saved the one that it was to replace: then it goes beside that.
    // One that is written all the time is held in the end.
    void sendAgain(const TaskRunPtr& run);
    // Since the last byte of the task's local file was read. One that has gone meanwhile has no other copy.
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
