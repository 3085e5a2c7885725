#include "core/imgcompprocess.h"

#include <QImage>
#include <QImageReader>
#include <QtEndian>

#include "base/files/cxfileinfo.h"
#include "base/log.h"
#include "platform/filetruth.h"
#include "platform/privacy.h"

namespace {
constexpr qint64 largeFile = 300 * 1024;
constexpr QSize largePicture(1366, 768);       // either side is enough
constexpr QSize smallestCopy(100, 100);        // the copy covers it
constexpr qint64 mostCopyPixels = 10'000'000;  // a mere line of pixels would grow to fill the memory
constexpr qint64 mostPixels = 50'000'000;      // of a picture that is unpacked in full; a tiny file can hold more

qint64 pixelsOf(const QSize& size) { return qint64(size.width()) * size.height(); }

bool isLarge(const QString& path) {
    const CXFileInfo file(path);
    if (!file.isFile()) return false;  // a pipe would be waited for
    if (file.size() > largeFile) return true;
    const QSize size = QImageReader(path).size();
    return size.isValid() && (size.width() >= largePicture.width() || size.height() >= largePicture.height());
}
// A JPEG picture whose colours come together, line by line, is unpacked at the size of the copy. Any other
// one is held in memory as a whole first, whatever its reader says.
bool isUnpackedSmall(const QString& path) {
    enum Marker { FirstFrame = 0xC0, SecondFrame = 0xC1, Scan = 0xDA };
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly) || file.read(2) != "\xFF\xD8") return false;
    int colours = 0;
    while (true) {
        const QByteArray head = file.read(4);  // of a segment: 0xFF, its marker, its length without these two
        if (head.size() < 4 || uchar(head[0]) != 0xFF) return false;
        const int marker = uchar(head[1]);
        const QByteArray facts = file.read(qFromBigEndian<quint16>(head.constData() + 2) - 2);
        if (marker == Scan) return colours > 0 && facts.size() > 0 && facts[0] == colours;
        const bool isFrame = marker == FirstFrame || marker == SecondFrame;
        if (isFrame && facts.size() > 5) colours = facts[5];
    }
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
    const QSize size = reader.size();
    const QSize copySize = size.scaled(smallestCopy, Qt::KeepAspectRatioByExpanding);
    if (pixelsOf(copySize) > mostCopyPixels) return false;
    if (pixelsOf(size) > mostPixels && !isUnpackedSmall(source)) return false;
    reader.setScaledSize(copySize);
    reader.setAutoTransform(true);  // the copy keeps no note of how the camera was held

    // Written under another name first: a copy that isn't complete must never be found under its own.
    QSaveFile file(copy);
    const QByteArray format = CXFileInfo(copy).suffix().toLatin1();
    const bool isOpen = file.open(QIODevice::WriteOnly);
    makePrivate(file);  // whoever may see the picture itself
    if (isOpen && reader.read().save(&file, format.constData()) && commitWhole(file)) return true;
    CLOUD_LOG(level::warning) << " no reduced copy, path = " << copy << ", err = " << file.errorString();
    return false;
}
