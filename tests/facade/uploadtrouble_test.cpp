// Whole folders go up while the service fails them.
#include "facadetest.h"

namespace {

class UploadTrouble : public FacadeTest {
protected:
    static constexpr int Folders = 6, FilesEach = 15;

    void putFolders() {
        for (int folder = 0; folder < Folders; ++folder) {
            QString place = "up";
            for (int level = 0; level <= folder % 3; ++level) place += QString("/%1-%2").arg(folder).arg(level);
            for (int file = 0; file < FilesEach; ++file)
                put(place + QString("/%1.txt").arg(file), QString("%1/%2").arg(folder).arg(file).toUtf8());
        }
    }
    FileTree wanted() const {
        QDir().mkpath(path("empty"));
        FileTree tree;
        for (const auto& [name, content] : localTree(path("up"))) tree["up/" + name] = content;
        tree["up/"] = "";
        return tree;
    }
    // Starts again what has failed until everything is over.
    bool everythingEnds() {
        return eventually([&] {
            TaskBook::Keys failed;
            bool isOver = true;
            for (const CloudFileBasePtr& task : cache().book().all()) {
                isOver &= task::isOver(task->status);
                if (task::state(task->status) == task::State::Held && task->getplsid().isEmpty())
                    failed.append(task->getlsid());
            }
            if (!failed.isEmpty()) cache().book().start(failed);
            return isOver;
        });
    }
};

TEST_F(UploadTrouble, LostLateAndRepeatedRequestsNeitherLoseNorDoubleAnything) {
    putFolders();
    for (const char* path : {"/file/create", "/file/batchCreate", "/file/complete", "/file/batchComplete"})
        for (int nth = 1; nth < 15; nth += 4) {
            service.loseAnswer({path, {}, nth, 1});
            service.repeat({path, {}, nth + 1, 1});
            service.delay(50, {path, {}, nth + 2, 1});
        }
    EXPECT_EQ(uploadAll({path("up")}), 0);
    EXPECT_TRUE(everythingEnds());
    EXPECT_EQ(service.tree(), wanted());
}

TEST_F(UploadTrouble, AFolderRemovedInTheMiddleIsMadeAgain) {
    putFolders();
    service.slow(2000, {"/file/create", {}, 1, Requests::Always});
    EXPECT_EQ(uploadAll({path("up")}), 0);
    ASSERT_TRUE(eventually([&] { return service.drive().has("up/5-0/5-1"); }));
    service.drive().remove("up/5-0");
    service.clearFaults();
    EXPECT_TRUE(everythingEnds());
    const FileTree tree = service.tree(), all = wanted();
    for (const auto& [name, content] : tree) EXPECT_TRUE(all.count(name)) << name;  // nothing is there twice
    for (const auto& [name, content] : all) EXPECT_TRUE(tree.count(name) || name.find("up/5-0") == 0) << name;
    EXPECT_TRUE(tree.count("up/5-0/5-1/5-2/"));
}

}  // namespace
