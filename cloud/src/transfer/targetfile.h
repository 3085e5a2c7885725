#pragma once
// TargetFile is the local file that a download fills. The downloader and every buffer that isn't written yet share it.
// The last one to release it closes the file.
#include <QFile>
#include <memory>

struct FileBytes;

class TargetFile {
public:
    enum Missing { Make, Refuse };  // what to do if the file doesn't exist

    // Returns null if the file can't be opened. `result` then gets the reason, as a TransferResult::Code.
    static std::shared_ptr<TargetFile> open(const QString& path, Missing missing, int& result);

    // Writes the pieces one after the other, beginning at the offset. Any thread may call it.
    bool write(const FileBytes* pieces, int count, qint64 offset);
    bool reserve(qint64 offset, qint64 size);  // false: the disk hasn't enough space
    bool cutTo(qint64 size) { return m_file.resize(size); }
    qint64 size() const { return m_file.size(); }
    bool isInPlace() const;  // True if the path still leads to this open file

private:
    QFile m_file;
};
