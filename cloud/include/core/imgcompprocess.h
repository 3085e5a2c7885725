#pragma once
// Makes small copies of large pictures for the host. The host sets the path of a picture and then reads the path to
// use. For a large picture this is the path of a small copy beside it ("photo_cp.jpg" for "photo.jpg"). If a file with
// this name exists already, it is used as it is.
//
// A new copy is complete when setProcImgPath returns. If the picture is small or can't be copied, its own path is used.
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
