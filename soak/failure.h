#pragma once
// Thrown when something is wrong. Ends the soak test.
#include <QString>

struct Failure {
    QString what;
};
