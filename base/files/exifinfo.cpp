#include "base/files/exifinfo.h"

#include <libexif/exif-data.h>

#include <QDateTime>
#include <QFile>
#include <QFileInfo>
#include <memory>

namespace {
// libexif defines the GPS tags as plain numbers, not as ExifTag, because the same numbers mean other tags in other
// sections.
constexpr auto LatitudeSide = static_cast<ExifTag>(EXIF_TAG_GPS_LATITUDE_REF);
constexpr auto Latitude = static_cast<ExifTag>(EXIF_TAG_GPS_LATITUDE);
constexpr auto LongitudeSide = static_cast<ExifTag>(EXIF_TAG_GPS_LONGITUDE_REF);
constexpr auto Longitude = static_cast<ExifTag>(EXIF_TAG_GPS_LONGITUDE);

QString textOf(const ExifData& notes, ExifIfd part, ExifTag tag) {
    const ExifEntry* entry = exif_content_get_entry(notes.ifd[part], tag);
    if (!entry || entry->format != EXIF_FORMAT_ASCII || !entry->data) return {};
    const auto* text = reinterpret_cast<const char*>(entry->data);
    return QString::fromLatin1(text, static_cast<int>(qstrnlen(text, entry->size)));
}

// Reads an angle that is stored as three fractions: degrees, minutes and seconds. sideTag is the tag that stores the
// side, such as "N" or "S". If it is farSide, the angle becomes negative.
bool readAngle(ExifData& notes, ExifTag tag, ExifTag sideTag, const char* farSide, double& angle) {
    const ExifEntry* entry = exif_content_get_entry(notes.ifd[EXIF_IFD_GPS], tag);
    constexpr unsigned pieces = 3, pieceSize = 8;
    if (!entry || entry->format != EXIF_FORMAT_RATIONAL || entry->size < pieces * pieceSize) return false;
    double sum = 0, unit = 1;
    for (unsigned piece = 0; piece < pieces; ++piece, unit *= 60) {
        const ExifRational value = exif_get_rational(entry->data + piece * pieceSize, exif_data_get_byte_order(&notes));
        if (value.denominator != 0)
            sum += double(value.numerator) / value.denominator / unit;
        else if (piece == 0)
            return false;  // cameras write 0/0 if they don't know the place
    }
    angle = textOf(notes, EXIF_IFD_GPS, sideTag) == farSide ? -sum : sum;
    return sum <= 180;
}
}  // namespace

int EXIFInfo::getEXIFInfo(const QString& path) {
    *this = {};
    if (!QFileInfo(path).isFile()) return 1;  // reading a pipe could block for ever
    const std::unique_ptr<ExifData, decltype(&exif_data_unref)> notes(
        exif_data_new_from_file(QFile::encodeName(path).constData()), &exif_data_unref);
    if (!notes) return 1;
    const auto hasEntries = [&](ExifIfd part) { return notes->ifd[part]->count > 0; };
    if (!hasEntries(EXIF_IFD_0) && !hasEntries(EXIF_IFD_EXIF)) return 1;

    const QString taken = textOf(*notes, EXIF_IFD_EXIF, EXIF_TAG_DATE_TIME_ORIGINAL);
    captureTime = QDateTime::fromString(taken, "yyyy:MM:dd HH:mm:ss").toString(Qt::ISODate);
    hasPlace = readAngle(*notes, Latitude, LatitudeSide, "S", latitude) &&
               readAngle(*notes, Longitude, LongitudeSide, "W", longitude);
    return 0;
}
