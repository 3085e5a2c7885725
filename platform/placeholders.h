#pragma once
// Placeholder files: entries of a synchronised folder whose content may still be in the cloud.
//
// This system has none, so every file's content is on its disk, and callers take the road for "not supported". One
// that has them derives a reader and installs it when the library loads.
#include <QString>

#include "base/api.h"

class Placeholders {
public:
    enum Pin { NoPin = -1, Unspecified, Pinned, Unpinned, Excluded, Inherited };
    enum Error { None = 0, InUse = 32, NotAPlaceholder = 376, ContentDenied = 395 };  // hosts know these numbers
    struct State {
        int error = None;  // one of these or any other of the system
        int pin = NoPin;
        qint64 bytesOnDisk = 0;
        bool isContentMissing() const;
    };
    virtual ~Placeholders() = default;
    virtual bool areSupported() const { return false; }
    virtual State read(const QString& /*path*/) const { return {NotAPlaceholder}; }

    static const Placeholders& current();
    static void install(const Placeholders* reader);  // null: as before
};

CLOUD_API bool mountIsSupport();
CLOUD_API bool IsCloudFile(const QString& path);  // a placeholder without its content
