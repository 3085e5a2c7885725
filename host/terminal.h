#pragma once
// Commands print by these functions. So lines of several threads don't mix, and the status lines always stay below the
// others. Any thread may call these functions.
//
// Each text is printed as one line. If the name of a file contains a line break, this is replaced. Otherwise a part of
// the name could look like a message of the program.
#include <QStringList>

namespace terminal {
void print(const QString& line);  // to the standard output
void print(const QStringList& lines);
void warn(const QString& line);  // to the standard error
void warn(const QStringList& lines);
bool hasPrintedAll();  // false if something couldn't be written to the standard output
// Shows status lines in place of the last ones; an empty list removes them. Lines that are too long are cut. Does
// nothing unless isInteractive().
void showStatus(const QStringList& lines);
bool isInteractive();

// Returns the password from the environment variable, and removes the variable, so that programs that are started later
// don't inherit it. If it isn't set, asks the user, who types without seeing the password. Without a terminal, reads a
// line of the standard input. Throws a Failure on Ctrl+C.
QString askPassword(const char* variable, const QString& prompt);
}  // namespace terminal

QString sizeText(qint64 bytes);         // such as "3.2 MB"
QString timeText(qint64 milliseconds);  // such as "0:07"
QString shellWord(QString word);        // in quotes, if a shell needs them

// Returns how the user has called the script "run", such as "./run". Returns an empty text if the script hasn't started
// this program.
QString runScript();
// What the user types to call this program, such as "./run host".
QString programName();
// Returns `words` as a whole command in quotes, such as "./run host tasks".
QString quotedCommand(const QString& words);
