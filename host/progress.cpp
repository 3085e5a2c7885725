#include "host/progress.h"

#include "host/terminal.h"

namespace {
constexpr qint64 LineEveryMs = 10000;         // where lines can't change in their place
constexpr qint64 SmallestMeasured = 1 << 20;  // the time of fewer bytes is that of the requests
constexpr int NameWidth = 30, FactsWidth = 30, ShortestBar = 10;

// The end of a path tells more than its beginning.
QString fitted(const QString& name) {
    return name.size() <= NameWidth ? name.leftJustified(NameWidth) : "..." + name.right(NameWidth - 3);
}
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
    show(percent,
         rate > 0 ? QStringLiteral("%1/s  %2 left").arg(sizeText(rate), timeText((size - done) * 1000 / rate))
                  : QString());
}

void Progress::end(const QString& outcome) {
    Terminal::instance().showStatus({});
    QString line = QStringLiteral("%1 %2, %3").arg(outcome, -10).arg(name, sizeText(size));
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
        const int barWidth = qMax(ShortestBar, terminal.width() - NameWidth - FactsWidth - 10);
        const QString bar = QString(barWidth * percent / 100, '#').leftJustified(barWidth, '-');
        terminal.showStatus(
            QStringLiteral("%1 [%2] %3 %  %4").arg(fitted(name), bar).arg(percent, 3).arg(facts));
        return;
    }
    if (!sinceLine.isValid()) sinceLine.start();
    if (sinceLine.elapsed() < LineEveryMs) return;
    sinceLine.start();
    terminal.print(
        QStringLiteral("%1 %2, %3 %, %4").arg("...", -10).arg(name).arg(percent).arg(facts).trimmed());
}
