#pragma once
// Reads when a video was taken. Supports MP4, MOV and similar formats, which phones and cameras write. Reads only a few
// bytes of the file. Damaged files do no harm.
#include <QMap>
#include <QString>

#include "base/api.h"

class CLOUD_API VideoMetaData {
public:
    // Adds "Date" to `out`: the local time when the video was taken, like 2024-05-01T12:30:00. If the file doesn't
    // tell, adds nothing and returns false.
    static bool getMetaDataInfo(const QString& path, QMap<QString, QString>& out);
};
