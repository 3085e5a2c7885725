#pragma once
// What ends a run.
#include <QString>

struct Failure {
    QString what;
};
