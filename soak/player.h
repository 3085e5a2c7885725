#pragma once
// The host in its own process: it obeys commands, one JSON object a line, and answers each with another one.
// It keeps everything in the folder, and ends with its standard input.
#include <QString>

int runPlayer(const QString& folder);
