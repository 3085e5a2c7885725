#pragma once
// The reason why a command has failed. Commands throw it, and main() prints the message and exits with the code.
#include <QStringList>

#include "base/text/errorcodemanagement.h"

struct Failure {
    enum ExitCode {
        General = 1,
        BadUsage = 2,
        LoginRefused = 3,
        ServiceUnreachable = 4,
        BadSettings = 5,
        Interrupted = 130,  // shells use this code for Ctrl+C
    };
    ExitCode code;
    QString message;     // one line
    QStringList help{};  // further lines, which tell the user what to do

    // True if the service couldn't be reached, the connection broke, or the answer was unusable, for example the error
    // page of a gateway.
    static bool isUnanswered(qint64 result);
    // Makes the failure of a request or transfer from its result code. `about` is the file or folder that it was for.
    // `way` says whether that was an upload or a download, because some codes have a text for each.
    static Failure of(qint64 result, const QString& about, ErrOpType way = ErrOpNone);
    // Makes the failure for a change that the service may have made although no usable answer came.
    static Failure unsure(qint64 result, const QString& about);
};

// Throws a Failure unless the result is a success.
void require(qint64 result, const QString& about);
// Does the same for a request that changes something. If no usable answer has come, the message warns that the service
// may nevertheless have made the change.
void requireChange(qint64 result, const QString& about);
