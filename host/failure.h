#pragma once
// Why the program ends without having done what it was asked. Thrown by commands; main() prints the message
// and ends with the code.
#include <QStringList>

#include "base/text/errorcodemanagement.h"

struct Failure {
    enum ExitCode {
        General = 1,
        BadUsage = 2,
        LoginRefused = 3,
        ServiceUnreachable = 4,
        BadSettings = 5,
        Interrupted = 130,  // as shells say it
    };
    ExitCode code;
    QString message;     // one line
    QStringList help{};  // lines of this program's own that say what to do

    // Of a request or a transfer, by its result; about: the file or folder that it was for. Some codes read
    // differently for uploads and downloads.
    static Failure of(qint64 result, const QString& about, ErrOpType way = ErrOpNone);
    static Failure unsure(qint64 result, const QString& about);  // of a change that may come about all the same
};

// Throws the failure unless the result is a success.
void require(qint64 result, const QString& about);
// The same of a request that changes something, which may have done so when no answer comes back.
void requireChange(qint64 result, const QString& about);
