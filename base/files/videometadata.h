#pragma once
// What a video file says about itself. Known are the files that phones and cameras write: MP4, MOV and their
// kin. Reads a few bytes, wherever they stand; a damaged file does no harm.
#include <QMap>
#include <QString>

#include "base/api.h"

class CLOUD_API VideoMetaData {
public:
    // "Date": when it was taken, in local time, 2024-05-01T12:30:00. False, and nothing added, when the file
    // doesn't say.
    static bool getMetaDataInfo(const QString& path, QMap<QString, QString>& out);
};
