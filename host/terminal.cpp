#include "host/terminal.h"

#include <unistd.h>

#include <QLocale>
#include <cstring>
#include <mutex>

namespace {
const QByteArray EraseLine = "\r\x1b[K", UpOneLine = "\x1b[A", CutLine = "\x1b[?7l", WrapLines = "\x1b[?7h";

// Names come from anywhere, and a terminal would obey the control characters in them.
QByteArray printable(QString text) {
    for (QChar& letter : text)
        if (letter.category() == QChar::Other_Control && letter != '\n') letter = '?';
    return text.toLocal8Bit();
}

void put(FILE* stream, const QByteArray& bytes) {
    fwrite(bytes.constData(), 1, size_t(bytes.size()), stream);
    fflush(stream);
}

// Never destroyed: the library may have something to say until the very end.
struct Screen {
    std::mutex mutex;  // guards the two below, and keeps lines whole
    QByteArray status, eraseStatus;
};
Screen& screen = *new Screen;

void write(FILE* stream, const QString& text) {
    std::lock_guard lock(screen.mutex);
    put(stdout, screen.eraseStatus);
    put(stream, printable(text) + '\n');
    if (!screen.status.isEmpty()) put(stdout, screen.status);
}
}  // namespace

void terminal::print(const QString& text) {
    write(stdout, text);
}
void terminal::warn(const QString& text) {
    write(stderr, text);
}

bool terminal::isInteractive() {
    static const bool interactive = isatty(STDOUT_FILENO);
    return interactive;
}

void terminal::showStatus(const QStringList& lines) {
    if (!isInteractive()) return;
    std::lock_guard lock(screen.mutex);
    const QByteArray before = screen.eraseStatus;
    screen.status = lines.isEmpty() ? QByteArray() : CutLine + printable(lines.join('\n')) + WrapLines;
    screen.eraseStatus =
        lines.isEmpty() ? QByteArray() : EraseLine + (UpOneLine + EraseLine).repeated(lines.size() - 1);
    put(stdout, before + screen.status);
}

QString terminal::askPassword(const char* variable, const QString& prompt) {
    const QString given = qEnvironmentVariable(variable);
    qunsetenv(variable);
    if (!given.isEmpty()) return given;
    char* const typed = getpass(prompt.toLocal8Bit().constData());
    if (!typed) return {};
    const QString password = QString::fromLocal8Bit(typed);
    explicit_bzero(typed, strlen(typed));
    return password;
}

QString sizeText(qint64 bytes) {
    return QLocale::c().formattedDataSize(bytes, bytes < 1024 ? 0 : 1, QLocale::DataSizeTraditionalFormat);
}

QString timeText(qint64 milliseconds) {
    const qint64 seconds = (milliseconds + 999) / 1000;
    const QString text = QStringLiteral("%1:%2")
                             .arg(seconds / 60 % 60, seconds < 3600 ? 1 : 2, 10, QChar('0'))
                             .arg(seconds % 60, 2, 10, QChar('0'));
    return seconds < 3600 ? text : QStringLiteral("%1:%2").arg(seconds / 3600).arg(text);
}
