/*
 * Turns the byte counts of one transfer into a status line on an interactive terminal, or into an
 * occasional printed line elsewhere. read() and reach() both end in show(), and the first reach()
 * sets the starting point from which the rate is measured. end() prints the line that stays.
 */
#include "host/progress.h"

#include "host/terminal.h"

namespace {
constexpr qint64 LineEveryMs = 10000;         // where lines can't change in their place
constexpr qint64 SmallestMeasured = 1 << 20;  // the time of fewer bytes is that of the requests
constexpr int BarWidth = 20, FactsWidth = 24;
}  // namespace

Progress::~Progress() {
    Terminal::instance().showStatus({});
}

void Progress::read(int percent) {
    show(percent, "reading");
}

void Progress::reach(qint64 doneBytes) {
    done = doneBytes;
    if (before < 0) {
        before = doneBytes;
        moving.start();
    }
    const int percent = size > 0 ? int(done * 100 / size) : 100;
    const qint64 rate = bytesPerSecond();
    // With 50 MB there before and 100 of 200 MB reached 10 s later, this shows 50 %, 5 MB/s and 20
    // s left. A rate of 0 leaves the facts empty, as nothing can be divided by it.
    show(percent,
         rate > 0 ? QStringLiteral("%1/s  %2 left").arg(sizeText(rate), timeText((size - done) * 1000 / rate))
                  : QString());
}

void Progress::end(const QString& outcome) {
    Terminal::instance().showStatus({});
    QString line = QStringLiteral("%1 %2, %3").arg(outcome, -10).arg(name, sizeText(size));
    // Without a reach(), done - before is 0 - (-1) = 1, so the timer, which was never started,
    // isn't read.
    if (done - before >= SmallestMeasured) line += QStringLiteral(", %1/s").arg(sizeText(bytesPerSecond()));
    if (before > 0) line += QStringLiteral(", %1 of it earlier").arg(sizeText(before));
    Terminal::instance().print(line + remarks);
}

qint64 Progress::bytesPerSecond() const {
    return (done - before) * 1000 / qMax<qint64>(1, moving.elapsed());
}

void Progress::show(int percent, const QString& facts) {
    Terminal& terminal = Terminal::instance();
    if (terminal.isInteractive()) {
        const QString bar = QString(BarWidth * percent / 100, '#').leftJustified(BarWidth, '-');
        const QString figure = QString::number(percent).rightJustified(3);
        terminal.showStatus(
            QStringLiteral("[%1] %2 %  %3 %4").arg(bar, figure, facts.leftJustified(FactsWidth), name));
        return;
    }
    // The first call starts the clock, so a transfer of less than 10 s prints no such line.
    if (!sinceLine.isValid()) sinceLine.start();
    if (sinceLine.elapsed() < LineEveryMs) return;
    sinceLine.start();
    terminal.print(QStringLiteral("so far     %1, %2 %, %3").arg(name, QString::number(percent), facts));
}
