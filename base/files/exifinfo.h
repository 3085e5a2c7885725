#pragma once
// Reads when and where a picture was taken, from the EXIF data that cameras write. Damaged files and files of other
// kinds do no harm.
#include <QString>

#include "base/api.h"

class CLOUD_API EXIFInfo {
public:
    int getEXIFInfo(const QString& path);  // 0 if the file has EXIF data, even without time and place; else 1

    QString captureTime;  // in the camera's local time, like 2024-05-01T12:30:00; empty if unknown
    bool hasPlace = false;
    double longitude = 0;  // in degrees; negative in the west
    double latitude = 0;   // in degrees; negative in the south
};
