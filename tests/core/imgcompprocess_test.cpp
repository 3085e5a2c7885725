/*
 * Checks when a picture is replaced by a reduced copy beside it, and that the picture itself is
 * used whenever no copy can be made. picture() creates files with an exact size in pixels and
 * bytes, and use() passes a path through imgCompProcess and gives back the path to show. The tests
 * cover the limits, the memory needed, failed writes and odd paths.
 */
#include "core/imgcompprocess.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QImage>
#include <QImageReader>
#include <QImageWriter>
#include <QTemporaryDir>

#include "tests/platform/fulldisk.h"
#include "tests/platform/wholefiles.h"

namespace {
class ReducedCopies : public testing::Test {
protected:
    // Creates a picture with this size in pixels, and pads its file to this length.
    QString picture(const QString& name, int width, int height, int bytes) const {
        QImage image(width, height, QImage::Format_RGB32);
        image.fill(Qt::blue);
        const QString path = dir.filePath(name);
        EXPECT_TRUE(image.save(path));
        QFile file(path);
        // The picture must fit into the wanted length, because resize() would otherwise cut it off
        // instead of padding it.
        EXPECT_LE(file.size(), bytes);
        EXPECT_TRUE(file.resize(bytes));
        return path;
    }
    static QString use(const QString& path) {
        imgCompProcess process;
        process.setProcImgPath(path.toStdWString());
        return QString::fromStdWString(process.getImgPath());
    }
    // Includes hidden files, so that a forgotten temporary file is noticed too.
    QStringList files() const { return QDir(dir.path()).entryList(QDir::Files | QDir::Hidden); }

    QTemporaryDir dir;
};
}  // namespace

TEST_F(ReducedCopies, StandInForLargePictures) {
    struct Case {
        int width, height, bytes;
        QSize copy;  // invalid: the picture itself is used
    };
    // A copy is made above 307200 bytes, or from 1366 pixels of width or 768 of height. Its
    // shorter side becomes 100: 1920 x 1080 gives 1920 * 100 / 1080 = 177. A thin picture even
    // grows, as 1366 x 10 becomes 13660 x 100.
    const Case cases[] = {{800, 600, 400000, {133, 100}},   {1920, 1080, 200000, {177, 100}}, {1365, 767, 200000, {}},
                          {1366, 10, 200000, {13660, 100}}, {10, 768, 200000, {100, 7680}},   {800, 600, 307200, {}},
                          {800, 600, 307201, {133, 100}}};
    for (const Case& test : cases) {
        const QString name = QString("p%1x%2-%3").arg(test.width).arg(test.height).arg(test.bytes);
        const QString path = picture(name + ".PNG", test.width, test.height, test.bytes);
        const QString used = use(path);
        EXPECT_EQ(used, test.copy.isValid() ? dir.filePath(name + "_cp.PNG") : path);
        if (!test.copy.isValid()) continue;
        EXPECT_EQ(QImage(used).size(), test.copy) << name.toStdString();
    }
}

// These files are tiny, but their pictures would need hundreds of megabytes of memory.
TEST_F(ReducedCopies, AreMadeOfHugePicturesOnlyWhereThatTakesNoMemory) {
    QImage huge(60000, 900, QImage::Format_Grayscale8), line(60000, 10, QImage::Format_Grayscale8);
    huge.fill(Qt::gray);
    line.fill(Qt::gray);
    const auto usesItself = [&](const QString& name, const QImage& image, bool progressive = false) {
        QImageWriter writer(dir.filePath(name));
        writer.setProgressiveScanWrite(progressive);
        EXPECT_TRUE(writer.write(image)) << name.toStdString();
        return use(writer.fileName()) == writer.fileName();
    };
    EXPECT_FALSE(usesItself("plain.jpg", huge));
    // A progressive JPEG spreads each part of the picture over the whole file, so it can't be
    // decoded in strips with little memory.
    EXPECT_TRUE(usesItself("progressive.jpg", huge, true));
    EXPECT_TRUE(usesItself("huge.png", huge));
    EXPECT_TRUE(usesItself("line.png", line)) << "its copy would be 600000 pixels wide";
}

TEST_F(ReducedCopies, AreMadeOnceAndNeverHalf) {
    const QString path = picture("a.jpg", 800, 600, 400000);
    const QString existing = dir.filePath("a_cp.jpg"), text = dir.filePath("b.jpg");
    writeFile(existing, "kept");
    // A copy that exists is used as it is, without a look at its content.
    EXPECT_EQ(use(path), existing);
    EXPECT_EQ(readFile(existing), "kept");

    // Large enough for a copy, but not a picture at all.
    writeFile(text, QByteArray(400000, 'x'));
    EXPECT_EQ(use(text), text);
    EXPECT_EQ(use(dir.filePath("missing.jpg")), dir.filePath("missing.jpg"));
    EXPECT_EQ(use(""), "");

    // Qt can't write a copy with an unknown suffix. No incomplete copy may be left.
    ASSERT_TRUE(QFile::rename(picture("c.png", 800, 600, 400000), dir.filePath("c.unknown")));
    EXPECT_EQ(use(dir.filePath("c.unknown")), dir.filePath("c.unknown"));

    const QString large = picture("d.jpg", 800, 600, 400000);
    {
        const FullDisk full;
        EXPECT_EQ(use(large), large);
    }
    // Neither a half-written copy nor a temporary file may remain from the failed attempts.
    EXPECT_EQ(files(), QStringList({"a.jpg", "a_cp.jpg", "b.jpg", "c.unknown", "d.jpg"}));
}

TEST_F(ReducedCopies, ADotInAFolderNameIsNoSuffix) {
    // Both folders exist, so a copy put wrongly at "v1_cp.2/photo", by cutting at the last dot of
    // the whole path, would succeed and be found below.
    ASSERT_TRUE(QDir(dir.path()).mkpath("v1.2") && QDir(dir.path()).mkpath("v1_cp.2"));
    const QString path = dir.filePath("v1.2/photo");
    ASSERT_TRUE(QFile::rename(picture("p.png", 800, 600, 400000), path));
    EXPECT_EQ(use(path), path);
    EXPECT_TRUE(QDir(dir.filePath("v1_cp.2")).isEmpty());
}
