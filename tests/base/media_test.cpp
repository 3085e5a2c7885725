#include <gtest/gtest.h>

#include <QDateTime>
#include <QTemporaryDir>
#include <QtEndian>

#include "base/files/exifinfo.h"
#include "base/files/videometadata.h"
#include "photo.h"
#include "tests/platform/wholefiles.h"

namespace {
template <class Number>
QByteArray bigEndian(Number number) {
    const Number swapped = qToBigEndian(number);
    return QByteArray(reinterpret_cast<const char*>(&swapped), sizeof swapped);
}
QByteArray box(const char* name, const QByteArray& content) {
    return bigEndian<quint32>(quint32(content.size() + 8)) + name + content;
}
QByteArray longBox(const char* name, const QByteArray& content) {
    return bigEndian<quint32>(1) + name + bigEndian<qint64>(content.size() + 16) + content;
}

const QDateTime Taken(QDate(2024, 5, 1), QTime(12, 30), Qt::UTC);
const qint64 Since1904 = Taken.toSecsSinceEpoch() + 2082844800;
const QByteArray ShortHeader = QByteArray(4, '\0') + bigEndian(quint32(Since1904)) + QByteArray(92, '\0');
const QByteArray LongHeader = QByteArray("\1\0\0\0", 4) + bigEndian(Since1904) + QByteArray(100, '\0');
const QByteArray Video =
    box("ftyp", "isom") + longBox("mdat", QByteArray(5000, 'x')) + box("moov", box("mvhd", ShortHeader));

class MediaFiles : public testing::Test {
protected:
    QString store(const QByteArray& bytes) {
        writeFile(folder.filePath("file"), bytes);
        return folder.filePath("file");
    }
    QString dateOf(const QByteArray& video) {
        QMap<QString, QString> facts;
        return VideoMetaData::getMetaDataInfo(store(video), facts) ? facts["Date"] : QString();
    }
    QTemporaryDir folder;
};
}  // namespace

TEST_F(MediaFiles, TellWhenAndWhereTheyWereTaken) {
    EXIFInfo photo;
    ASSERT_EQ(photo.getEXIFInfo(store(Photo)), 0);
    EXPECT_EQ(photo.captureTime, "2024-05-01T12:30:00");
    EXPECT_TRUE(photo.hasPlace);
    EXPECT_NEAR(photo.latitude, -33.86, 0.0001);
    EXPECT_NEAR(photo.longitude, 151.2, 0.0001);

    const QByteArray degrees("\x21\0\0\0\1\0\0\0", 8);
    ASSERT_EQ(photo.getEXIFInfo(store(QByteArray(Photo).replace(degrees, QByteArray(8, '\0')))), 0);
    EXPECT_FALSE(photo.hasPlace) << "the camera didn't know";

    const QString taken = Taken.toLocalTime().toString(Qt::ISODate);
    EXPECT_EQ(dateOf(Video), taken);
    EXPECT_EQ(dateOf(box("moov", box("udta", "x") + box("mvhd", LongHeader))), taken);
    EXPECT_EQ(dateOf(box("moov", box("mvhd", QByteArray(100, '\0')))), "");  // the camera had no clock
}

TEST_F(MediaFiles, MayBeDamagedAnywhere) {
    const auto readAsBoth = [&](const QByteArray& bytes) {
        EXIFInfo photo;
        photo.getEXIFInfo(store(bytes));
        return dateOf(bytes);
    };
    for (int i = 0; i < Photo.size(); ++i) {
        QByteArray damaged = Photo;
        damaged[i] = char(0xFF);
        readAsBoth(damaged);
        readAsBoth(Photo.left(i));
    }
    const int end = Video.size() - ShortHeader.size() + 8;  // a video cut before this has no date
    for (int i = 0; i < end; i += i < 30 || i > 5000 ? 1 : 500) EXPECT_EQ(readAsBoth(Video.left(i)), "") << i;
    EXIFInfo photo;
    EXPECT_NE(photo.getEXIFInfo(folder.filePath("missing")), 0);
    EXPECT_NE(photo.getEXIFInfo(folder.path()), 0);
}
