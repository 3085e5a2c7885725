#pragma once
// The end of uploads that were handled together: their rows are written together. The host hears of them when all have
// ended, at the end of this object's life: it may take its time, and wait for the others meanwhile.
#include <QStringList>

#include "cache/taskrun.h"

class UploadEnds {
public:
    UploadEnds() = default;
    ~UploadEnds();
    UploadEnds(const UploadEnds&) = delete;
    UploadEnds& operator=(const UploadEnds&) = delete;
    void end(const QVector<TaskRunPtr>& runs, qint64 code);

private:
    struct Ended {
        CloudFileBasePtr task;
        qint64 code;
        Ending ending;
    };
    QVector<Ended> m_ended;
};
