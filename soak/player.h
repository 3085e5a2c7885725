#pragma once
// Plays the host in a process of its own. It reads commands from its standard input, one JSON object a line, and
// answers each with another. It keeps its files in `folder`, and exits when its input ends.
#include <QString>

int runPlayer(const QString& folder);
