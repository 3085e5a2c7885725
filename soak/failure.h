#pragma once
// Thrown when something is wrong. It ends the run.
#include <QString>

struct Failure {
    QString what;
};
