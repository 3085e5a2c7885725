#include <gtest/gtest.h>

#include <QCoreApplication>
#include <memory>

#include "core/tmburlcacheproc.h"

namespace {
enum Vendor { Main, Ali, Zuzedi, Dsp };

struct Address {
    int type;
    std::string url, key, suffix;
};

std::unique_ptr<DynamicCacheUrl> makeStrategy(int type) {
    return std::unique_ptr<DynamicCacheUrl>(DynamicCacheUrl::create(type));
}
}  // namespace

TEST(ThumbnailKeys, KeepWhatNamesTheImage) {
    const std::string same = "the address itself";
    const Address addresses[] = {
        {DynamicCacheUrl::Ali, "/img/a.jpg?x-oss-process=image/resize,w_200/format,png&expires=99",
         "/img/a.jpg?x-oss-process=image/resize,w_200/format,png", "png"},
        {DynamicCacheUrl::Ali, "/v/b.mp4?x-oss-process=video/snapshot,t_1000,f_jpg&expires=99",
         "/v/b.mp4?x-oss-process=video/snapshot,t_1000,f_jpg", "jpg"},
        {DynamicCacheUrl::Ali, "/img/a.jpg?expires=99", same, ""},
        {DynamicCacheUrl::Ali, "/img/a.jpg?x-oss-process=image/format", same, ""},  // lacks a format like ",png"
        {DynamicCacheUrl::Dsp, "/obj/c.jpg?x-eos-process=image/resize,w_100/format,webp&v=2",
         "/obj/c.jpg?x-eos-process=image/resize,w_100/format,webp", "webp"},
        {DynamicCacheUrl::Dsp, "/x-eos-process/c.jpg?v=1", "/x-eos-process/c.jpg?", ""},
        {DynamicCacheUrl::Dsp, "/c?x-eos-process=format,..%2F..%2Fx", same, ""},
        {DynamicCacheUrl::Zuzedi, "/obj/d?response-content-disposition=inline%3Bfilename%3Dd.png&expires=5",
         "/obj/d?response-content-disposition=inline%3Bfilename%3Dd.png", "png"},
        {DynamicCacheUrl::Zuzedi, "/obj/d?expires=5", same, ""},
        {DynamicCacheUrl::Zuzedi, "/obj/d?v=1&response-content-disposition=a.%zz%4",
         "/obj/d?response-content-disposition=a.%zz%4", "%zz%4"},
        {DynamicCacheUrl::Main, "/thumb?sizeType=2&ts=99&type=1&fileid=F001.jpg&v=9",
         "/thumb?fileid=F001.jpg&type=1&ts=99&sizeType=2", "jpg"},
        {DynamicCacheUrl::Main, "/thumb?fileid=F002&type=1&v=9", "/thumb?fileid=F002&type=1", "fileid=F002"},
        {DynamicCacheUrl::Main, "/thumb?type=3&fileid=F003.PNG", "/thumb?fileid=F003.PNG&type=3", "PNG"},
        {DynamicCacheUrl::Main, "/thumb?fileid=A&type=1&&ts&x=&fileid=B", "/thumb?fileid=B&type=1", "fileid=A"},
        {DynamicCacheUrl::Main, "/thumb?fileid=&type=1", "/thumb?&type=1", "fileid="},
        {DynamicCacheUrl::Main, "/thumb?fileid=F1&v=2", same, "fileid=F1"},
    };
    for (const Address& address : addresses) {
        const auto strategy = makeStrategy(address.type);
        EXPECT_EQ(strategy->getCacheUrl(address.url), address.key == same ? address.url : address.key) << address.url;
        EXPECT_EQ(strategy->getSuffix(address.url), address.suffix) << address.url;
    }
    for (int type = 0; type < 4; ++type) {
        const std::string url = "/x-oss-process/x-eos-process/response-content-disposition/fileid/type?";
        EXPECT_EQ(makeStrategy(type)->getCacheUrl(url), url);
        EXPECT_EQ(makeStrategy(type)->getSuffix("/fileid.jpg"), "");
        EXPECT_EQ(makeStrategy(type)->getCacheUrl(""), "");
    }
    EXPECT_EQ(DynamicCacheUrl::create(4), nullptr);
    EXPECT_EQ(DynamicCacheUrl::create(-1), nullptr);
}

class ThumbnailFiles : public testing::Test {
protected:
    static QString path(int vendor, const QString& url) {
        tmbUrlCacheProc file(vendor);
        file.setProcessUrl(url);
        return QString::fromStdWString(file.getImgCacheFilePath());
    }

    int argc = 1;
    char name[5] = "test";
    char* argv[2] = {name, nullptr};
    QCoreApplication application{argc, argv};
};

TEST_F(ThumbnailFiles, StandInTheCacheFolder) {
    const QString main = "https://127.0.0.1:8443/thumb?fileid=F1.MP4&type=1&expires=";
    EXPECT_EQ(path(Main, main + "1"),
              QCoreApplication::applicationDirPath() + "/CEFCache/imgCache/" +
                  tmbUrlCacheProc::calculateMD5("https://127.0.0.1/thumb?fileid=F1.MP4&type=1") + ".jpg");
    EXPECT_EQ(path(Main, main + "1"), path(Main, QString(main).remove(":8443") + "2"));
    EXPECT_NE(path(Main, main), path(Main, QString(main).replace("F1", "F2")));
    EXPECT_TRUE(path(Ali, "https://a/b.mp4?x-oss-process=video/snapshot,f_png").endsWith(".jpg"));
    EXPECT_TRUE(path(Zuzedi, "https://a/b?response-content-disposition=a.PNG").endsWith(".png"));
    // 32 characters of the digest, and a dot without a format.
    EXPECT_EQ(path(Dsp, "https://a/b?v=1").section('/', -1).size(), 33);
    EXPECT_EQ(path(7, main), "");

    tmbUrlCacheProc first(Main);
    first.setProcessUrl(main);
    tmbUrlCacheProc copy(first), other(7);
    first.setProcessUrl("");
    EXPECT_TRUE(first.getImgCacheFilePath().empty());
    EXPECT_EQ(QString::fromStdWString(copy.getImgCacheFilePath()), path(Main, main));
    other = copy;
    other.setProcessUrl(main + "3");
    EXPECT_EQ(other.getImgCacheFilePath(), copy.getImgCacheFilePath());
}

TEST(ThumbnailUrls, LoseTheirPortAndNothingElse) {
    const std::vector<std::pair<std::string, std::string>> urls{
        {"", ""},
        {"no:scheme", "no:scheme"},
        {"https://h:443/a:b/c", "https://h/a:b/c"},
        {"https://h:443", "https://h"},
        {"https://h:443?a=1", "https://h?a=1"},
        {"https://h?time=10:30&id=7", "https://h?time=10:30&id=7"},
        {"https://h/a?time=10:30/1", "https://h/a?time=10:30/1"},
        {"https://[::1]:443/a", "https://[::1]/a"},
        {"https://[::1]/a", "https://[::1]/a"}};
    for (const auto& [url, expected] : urls) EXPECT_EQ(tmbUrlCacheProc::removePortFromUrl(url), expected) << url;

    EXPECT_EQ(tmbUrlCacheProc::calculateMD5(""), "d41d8cd98f00b204e9800998ecf8427e");
    EXPECT_EQ(tmbUrlCacheProc::convertToFileURL("/a/b c.jpg"), "file:///a/b c.jpg");
    EXPECT_TRUE(tmbUrlCacheProc::IsVideoMimeType("mp4"));
    EXPECT_FALSE(tmbUrlCacheProc::IsVideoMimeType("MP4"));
}
