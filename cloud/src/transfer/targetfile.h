#pragma once
// The local file that a download fills. Whoever still has bytes for it holds it; the last one closes it.
#include <QFile>
#include <memory>

struct FileBytes;

class TargetFile {
public:
    enum Missing { Make, Refuse };  // what a file that isn't there leads to

    // Null when the file can't be opened; result then says why, as a TransferResult code.
    static std::shared_ptr<TargetFile> open(const QString& path, Missing missing, int& result);

    bool write(const FileBytes* pieces, int count, qint64 offset);  // one behind the other; any thread
    bool reserve(qint64 offset, qint64 size);                       // false: the disk is too full
    bool cutTo(qint64 size) { return file.resize(size); }
    qint64 size() const { return file.size(); }
    bool isInPlace() const;  // the path still leads to it

private:
    QFile file;
};
