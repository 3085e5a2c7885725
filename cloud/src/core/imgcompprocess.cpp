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
constexpr QSize largePicture(1366, 768);  // a picture is large if it has at least this width or this height
constexpr QSize smallestCopy(100, 100);   // the copy has at least this width and this height
// A picture gets no copy if the copy would have more pixels than this. For example, the copy of a long picture that is
// one pixel wide would be 100 times as wide and as long, and could fill the memory.
constexpr qint64 mostCopyPixels = 10'000'000;
// A picture with more pixels than this is copied only if isUnpackedSmall(): in full size, it could fill the memory.
constexpr qint64 mostPixels = 50'000'000;

qint64 pixelsOf(const QSize& size) { return qint64(size.width()) * size.height(); }

bool isLarge(const QString& path) {
    const CXFileInfo file(path);
    if (!file.isFile()) return false;  // reading a pipe could block for ever
    if (file.size() > largeFile) return true;
    const QSize size = QImageReader(path).size();
    return size.isValid() && (size.width() >= largePicture.width() || size.height() >= largePicture.height());
}
// Whether the picture can surely be decoded directly in a reduced size: it is a JPEG file that isn't progressive and
// has all colours in one scan. Most other pictures need memory for their full size first, even if QImageReader says
// that it can scale them.
bool isUnpackedSmall(const QString& path) {
    enum Marker { FirstFrame = 0xC0, SecondFrame = 0xC1, Scan = 0xDA };
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly) || file.read(2) != "\xFF\xD8") return false;
    int colours = 0;
    while (true) {
        const QByteArray head = file.read(4);  // a segment begins with 0xFF, its marker and its length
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
    reader.setAutoTransform(true);  // rotates the picture itself: the copy doesn't store how the camera was held

    // QSaveFile writes under another name first, so that an incomplete copy is never found under the final name.
    QSaveFile file(copy);
    const QByteArray format = CXFileInfo(copy).suffix().toLatin1();
    const bool isOpen = file.open(QIODevice::WriteOnly);
    makePrivate(file);  // for this user only, even if others may read the picture
    if (isOpen && reader.read().save(&file, format.constData()) && commitWhole(file)) return true;
    CLOUD_LOG(level::warning) << " no reduced copy, path = " << copy << ", err = " << file.errorString();
    return false;
}
