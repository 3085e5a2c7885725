#pragma once
// Placeholder files are files of a synchronised folder whose content may still be in the cloud.
//
// Linux has none: every file's content is on the local disk, and areSupported() returns false. On a system that has
// them, a class derived from Placeholders reads their state. It has to be installed when the library loads.
#include <QString>

#include "base/api.h"

class Placeholders {
public:
    enum Pin { NoPin = -1, Unspecified, Pinned, Unpinned, Excluded, Inherited };
    enum Error { None = 0, InUse = 32, NotAPlaceholder = 376, ContentDenied = 395 };  // hosts rely on these numbers
    struct State {
        int error = None;  // an Error, or another error number of the system
        int pin = NoPin;
        qint64 bytesOnDisk = 0;
        bool isContentMissing() const;
    };
    virtual ~Placeholders() = default;
    virtual bool areSupported() const { return false; }
    virtual State read(const QString& /*path*/) const { return {NotAPlaceholder}; }

    static const Placeholders& current();
    static void install(const Placeholders* reader);  // null: no file is a placeholder
};

CLOUD_API bool mountIsSupport();
CLOUD_API bool IsCloudFile(const QString& path);  // whether the file's content is only in the cloud
