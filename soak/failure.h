#pragma once
// Thrown when something is wrong; ends the run.
#include <QString>

struct Failure {
    QString what;
};
