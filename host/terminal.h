#pragma once
// Everything that the program says goes through here, so that lines of several threads don't mix and those
// that show what is under way stay the last. Any thread may call it.
//
// A text is one line, whatever stands in it: names come from anywhere, and none may look like a line of its
// own.
#include <QStringList>

namespace terminal {
void print(const QString& line);  // to the standard output
void print(const QStringList& lines);
void warn(const QString& line);  // to the standard error
void warn(const QStringList& lines);
bool hasPrintedAll();  // false: the standard output didn't take something
// Lines that change in their place, without what doesn't fit; empty: none. Only where isInteractive().
void showStatus(const QStringList& lines);
bool isInteractive();

// From the environment variable, which nothing that is started from here inherits, or typed without echo.
// Where there is no terminal it is a line of the standard input. Ctrl+C is a Failure.
QString askPassword(const char* variable, const QString& prompt);
}  // namespace terminal

// For people: "3.2 MB", "0:07".
QString sizeText(qint64 bytes);
QString timeText(qint64 milliseconds);
QString shellWord(QString word);  // as it is typed in a shell

// The script "run", as the user has called it, if it has begun this program; else empty.
QString runScript();
// What the user types to call this program, such as "./run host".
QString programName();
// A whole command in quotes, ready to copy.
QString quotedCommand(const QString& words);
