#pragma once
// Why the program ends without having done what it was asked. Thrown by commands; main() prints the message
// and ends with the code.
#include <QString>

struct Failure {
    enum ExitCode {
        General = 1,
        BadUsage = 2,
        LoginRefused = 3,
        ServiceUnreachable = 4,
        BadSettings = 5,
    };
    ExitCode code;
    QString message;
};
