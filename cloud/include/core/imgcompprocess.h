#pragma once
// A small copy in the place of a large picture: the host sets the path of a picture and reads back the path
// to use, the picture's own or that of a reduced copy beside it ("photo_cp.jpg" for "photo.jpg").
//
// A value; setProcImgPath returns when the copy, if one is needed, is complete. Whatever fails leaves the
// host's path.
#include <QString>
#include <string>

#include "base/api.h"

class CLOUD_API imgCompProcess {
public:
    void setProcImgPath(const std::wstring& path);
    std::wstring getImgPath() const { return m_imgPath; }

private:
    void process();
    static std::wstring getcompressImagePath(const std::wstring& path);
    static bool genThumbnail(const QString& source, const QString& copy);

    std::wstring m_imgPath;
};
