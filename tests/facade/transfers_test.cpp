#include <fstream>

#include "base/text/errorcodemanagement.h"
#include "facadetest.h"

// Each pause revokes the workers' runs, but no file may be lost or incomplete.
TEST_F(FacadeTest, AFolderThatIsPausedAndStartedAgainAndAgainArrivesWhole) {
    for (int i = 0; i < 400; i++)
        service.put(QString("many/d%1/f%2").arg(i % 7).arg(i), QByteArray(3000, 'a') + QByteArray::number(i));
    CloudH5DownloadRequest request;
    request.pdsListing = 1;
    request.sid = service.drive().id("many");
    request.name = "many";
    request.type = CloudH5DownloadRequest::Folder;
    ASSERT_EQ(disk().downloadEx({request}, user(), path("down"), {}), 0);
    const auto root = cache().book().listed(Direction::Down).first();
    const auto folder = root.dynamicCast<CloudFolder>();
    ASSERT_TRUE(folder);
    const QVector<QString> key{root->getlsid()};
    for (int click = 0; click < 5; click++) {
        const int before = folder->finishedChildCount;
        eventually([&] { return folder->finishedChildCount > before + 10 || root->status == STATUS_DOWN_FINISH; });
        disk().pause(key, 2, false);
        disk().start(key, 2, false);
    }
    ASSERT_TRUE(eventually([&] { return root->status == STATUS_DOWN_FINISH; })) << root->status;
    for (int i = 0; i < 400; i++) {
        const QString name = QString("many/d%1/f%2").arg(i % 7).arg(i);
        ASSERT_EQ(readFile(path("down/" + name)), service.read(name)) << name.toStdString();
    }
    cache().book().check();
}

// The service takes no blank name, and a name that isn't UTF-8 can't be read. If the folder counted as uploaded, nobody
// would notice that these files are missing.
TEST_F(FacadeTest, AFileWithAnImpossibleNameFailsWhereOneSeesIt) {
    put("folder/a.txt", "a");
    put("folder/ ", "blank");
    const std::string latin = path("folder").toStdString() + "/\xff";
    std::ofstream(latin) << "text";
    uploadAll({path("folder")});
    const auto isTold = [] {
        const auto roots = cache().statsRootFolders();
        return roots.size() == 1 && roots.first()->errorChildCount == 2 && roots.first()->status == STATUS_UP_PAUSE;
    };
    EXPECT_TRUE(eventually(isTold));
    EXPECT_EQ(service.read("folder/a.txt"), "a");
    for (const auto& file : cache().book().below(cache().statsRootFolders().first()->getlsid(), false))
        EXPECT_EQ(CloudErrorDescription(file->error, ErrOpUpload, NodeFile),
                  file->error ? "The name isn't valid." : "");
    std::remove(latin.c_str());  // not by QFile: the name isn't UTF-8
}
