#pragma once
// What a camera wrote into a picture: when and where it was taken. Any file may be given, also a damaged one
// or no picture at all.
#include <QString>

#include "base/api.h"

class CLOUD_API EXIFInfo {
public:
    int getEXIFInfo(const QString& path);  // 0: the picture holds such notes, whichever they are

    QString captureTime;  // the camera's local time, 2024-05-01T12:30:00; empty when it isn't noted
    bool hasPlace = false;
    double longitude = 0;  // degrees, west and south below 0
    double latitude = 0;
};
