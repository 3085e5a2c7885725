#pragma once
// A text that processes of one user share and find by its name. It is empty at first, and exists as long as a process
// has it open. A reader always gets the last complete text, even if a writer was killed while writing. Any thread may
// call these functions.
#include <QString>
#include <mutex>

#include "platform/sharedfile.h"

class SharedText {
public:
    explicit SharedText(const QString& name) : m_file(QStringLiteral("text"), name) {}

    bool isValid() const { return m_file.handle() >= 0; }
    bool write(const QString& text);  // false: the old text stays
    bool read(QString& text) const;

private:
    mutable std::mutex m_mutex;  // for threads that use the same object: the file's lock can't keep them apart
    const SharedFile m_file;
};
