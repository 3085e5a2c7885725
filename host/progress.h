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
    void remark(const QString& text) { remarks += ", " + text; }  // for the line that stays
    void end(const QString& outcome);                             // writes it: "uploaded", size, rate

private:
    qint64 bytesPerSecond() const;
    void show(int percent, const QString& facts);

    const QString name;
    const qint64 size;
    QString remarks;
    qint64 before = -1, done = 0;
    QElapsedTimer moving, sinceLine;
};
