#pragma once
// One text that processes of one user share, found by its name. It lives as long as any of them has it open,
// and is empty at first. Whoever reads gets the last text that was written, and never half of one, even when
// a writer is killed. Any thread may call these.
#include <QString>
#include <mutex>

#include "platform/sharedfile.h"

class SharedText {
public:
    explicit SharedText(const QString& name) : file(QStringLiteral("text"), name) {}

    bool isValid() const { return file.handle() >= 0; }
    bool write(const QString& text);  // false: the one before stays
    bool read(QString& text) const;

private:
    mutable std::mutex mutex;  // the file's lock keeps out other objects only
    const SharedFile file;
};
