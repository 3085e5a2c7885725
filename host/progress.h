#pragma once
// What the user sees of one file's transfer: a line that follows it, and one that stays. Belongs to the
// thread that transfers.
#include <QElapsedTimer>
#include <QString>

class Progress {
public:
    Progress(const QString& name, qint64 size) : name(name), size(size) {}
    ~Progress();

    void read(int percent);        // the file is being read to know its content
    void reach(qint64 doneBytes);  // so much of it has arrived; the first call says what was there before
    // The line that stays: "uploaded", with the size and the rate of what was moved.
    void end(const QString& outcome);

private:
    qint64 bytesPerSecond() const;
    QString timeLeft() const;
    void show(int percent, const QString& facts);

    const QString name;
    const qint64 size;
    qint64 before = -1, done = 0;
    QElapsedTimer moving, sinceLine;
};
