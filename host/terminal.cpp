/*
 * Prints lines while a block of status lines stays at the bottom, and also asks for passwords and
 * formats sizes, times and commands. Both print() and warn() go through write(), which takes the
 * status off, puts the text there and draws the status again. It shares `screen` with
 * showStatus(), which exchanges the status and the bytes that erase it under the same mutex.
 */
#include "host/terminal.h"

#include <openssl/ui.h>
#include <unistd.h>

#include <QLocale>
#include <QRegularExpression>
#include <array>
#include <mutex>

#include "host/failure.h"

namespace {
const QByteArray EraseLine = "\r\x1b[K", UpOneLine = "\x1b[A", CutLine = "\x1b[?7l", WrapLines = "\x1b[?7h";

// Replaces control characters, which may stand in the names of files: a terminal would carry them out.
QByteArray printable(QStringList lines) {
    // Must come before join(), so that the only line breaks left are those between the lines.
    for (QString& line : lines)
        for (QChar& letter : line)
            if (letter.category() == QChar::Other_Control) letter = '?';
    return lines.join('\n').toLocal8Bit();
}

void put(FILE* stream, const QByteArray& bytes) {
    fwrite(bytes.constData(), 1, size_t(bytes.size()), stream);
    // Both streams may lead to the same terminal, so nothing may wait in a buffer, or the order
    // would be lost.
    fflush(stream);
}

// Never destroyed, because threads of the library may print until the very end of the process.
struct Screen {
    std::mutex mutex;  // guards the members below, and keeps lines of several threads from mixing
    QByteArray status, eraseStatus;
};
Screen& screen = *new Screen;

void write(FILE* stream, const QStringList& lines) {
    std::lock_guard lock(screen.mutex);
    put(stdout, screen.eraseStatus);
    put(stream, printable(lines) + '\n');
    if (!screen.status.isEmpty()) put(stdout, screen.status);
}
}  // namespace

void terminal::print(const QString& line) { write(stdout, {line}); }
void terminal::print(const QStringList& lines) { write(stdout, lines); }
void terminal::warn(const QString& line) { write(stderr, {line}); }
void terminal::warn(const QStringList& lines) { write(stderr, lines); }

bool terminal::hasPrintedAll() { return ferror(stdout) == 0; }

bool terminal::isInteractive() {
    static const bool interactive = isatty(STDOUT_FILENO);
    return interactive;
}

void terminal::showStatus(const QStringList& lines) {
    if (!isInteractive()) return;
    std::lock_guard lock(screen.mutex);
    const QByteArray before = screen.eraseStatus;
    // Each line must take exactly one row, because eraseStatus counts rows: a wrapped line would
    // leave remains. For three lines it erases the current row, then twice goes up and erases.
    screen.status = lines.isEmpty() ? QByteArray() : CutLine + printable(lines) + WrapLines;
    screen.eraseStatus =
        lines.isEmpty() ? QByteArray() : EraseLine + (UpOneLine + EraseLine).repeated(lines.size() - 1);
    put(stdout, before + screen.status);
}

QString terminal::askPassword(const char* variable, const QString& prompt) {
    const QString given = qEnvironmentVariable(variable);
    qunsetenv(variable);
    // A variable that is set but empty counts as not set.
    if (!given.isEmpty()) return given;
    constexpr int Interrupted = -2;
    std::array<char, 1024> typed{};
    const int code = UI_UTIL_read_pw_string(typed.data(), int(typed.size()), prompt.toLocal8Bit().constData(), 0);
    const QString password = code == 0 ? QString::fromLocal8Bit(typed.data()) : QString();
    // Unlike memset(), this isn't optimised away, although the array isn't read again.
    explicit_bzero(typed.data(), typed.size());
    if (code == Interrupted) throw Failure{Failure::Interrupted, "Interrupted."};
    return password;
}

QString sizeText(qint64 bytes) {
    return QLocale::c().formattedDataSize(bytes, bytes < 1024 ? 0 : 1, QLocale::DataSizeTraditionalFormat);
}

QString timeText(qint64 milliseconds) {
    // Rounds up, so only 0 gives "0:00": 6001 ms become 7 s, "0:07".
    const qint64 seconds = (milliseconds + 999) / 1000;
    const QString text = QStringLiteral("%1:%2")
                             .arg(seconds / 60 % 60, seconds < 3600 ? 1 : 2, 10, QChar('0'))
                             .arg(seconds % 60, 2, 10, QChar('0'));
    // 3661 s give "01:01" above, and "1:01:01" here.
    return seconds < 3600 ? text : QStringLiteral("%1:%2").arg(seconds / 3600).arg(text);
}

QString shellWord(QString word) {
    // With $ instead of \z, a word ending in a line break would pass as plain. An empty word
    // doesn't match, so it becomes ''.
    static const QRegularExpression plain("^[\\w.,:/@+-]+\\z", QRegularExpression::UseUnicodePropertiesOption);
    return plain.match(word).hasMatch() ? word : '\'' + word.replace('\'', "'\\''") + '\'';
}

QString runScript() { return qEnvironmentVariable("CLOUD_RUN"); }
QString programName() { return runScript().isEmpty() ? QStringLiteral("cloud-host") : runScript() + " host"; }
QString quotedCommand(const QString& words) { return QStringLiteral("\"%1 %2\"").arg(programName(), words); }
