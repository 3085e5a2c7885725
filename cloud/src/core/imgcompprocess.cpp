#include "core/imgcompprocess.h"

#include <QImage>
#include <QImageReader>

#include "base/files/cxfileinfo.h"
#include "base/log.h"
#include "platform/filetruth.h"

namespace {
constexpr qint64 largeFile = 300 * 1024;
constexpr QSize largePicture(1366, 768);  // either side is enough
constexpr QSize smallestCopy(100, 100);   // the copy covers it
constexpr qint64 mostPixels = 64 << 20;   // a mere line of pixels would grow to fill the memory

bool isLarge(const QString& path) {
    const CXFileInfo file(path);
    if (!file.isFile()) return false;  // a pipe would be waited for
    if (file.size() > largeFile) return true;
    const QSize size = QImageReader(path).size();
    return size.isValid() && (size.width() >= largePicture.width() || size.height() >= largePicture.height());
}
}  // namespace

void imgCompProcess::setProcImgPath(const std::wstring& path) {
    m_imgPath = path;
    process();
}

void imgCompProcess::process() {
    if (m_imgPath.empty()) return;
    const QString source = QString::fromStdWString(m_imgPath);
    if (!isLarge(source)) return;
    const std::wstring copyPath = getcompressImagePath(m_imgPath);
    const QString copy = QString::fromStdWString(copyPath);
    if (CXFileInfo::exists(copy) || genThumbnail(source, copy)) m_imgPath = copyPath;
}

std::wstring imgCompProcess::getcompressImagePath(const std::wstring& path) {
    const auto dot = path.rfind(L'.');
    const auto nameBegin = path.find_last_of(L"/\\");
    const bool isInName = dot != std::wstring::npos && (nameBegin == std::wstring::npos || dot > nameBegin);
    return isInName ? path.substr(0, dot) + L"_cp" + path.substr(dot) : path;
}

bool imgCompProcess::genThumbnail(const QString& source, const QString& copy) {
    if (source.isEmpty() || !CXFileInfo::exists(source)) return false;
    QImageReader reader(source);
    if (!reader.canRead()) return false;
    const QSize size = reader.size().scaled(smallestCopy, Qt::KeepAspectRatioByExpanding);
    if (qint64(size.width()) * size.height() > mostPixels) return false;
    reader.setScaledSize(size);
    reader.setAutoTransform(true);  // the copy keeps no note of how the camera was held

    // Written under another name first: a copy that isn't complete must never be found under its own.
    QSaveFile file(copy);
    const QByteArray format = CXFileInfo(copy).suffix().toLatin1();
    if (file.open(QIODevice::WriteOnly) && reader.read().save(&file, format.constData()) && commitWhole(file))
        return true;
    CLOUD_LOG(level::warning) << " no reduced copy, path = " << copy << ", err = " << file.errorString();
    return false;
}
