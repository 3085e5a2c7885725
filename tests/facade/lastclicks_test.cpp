// A host's process ends right after a "pause all" or "start all". The next process must still obey this click.
#include <QJsonDocument>
#include <QProcess>

#include "account/mailaccount.h"
#include "base/async/processend.h"
#include "cache/cloudcache.h"
#include "facade/icloud.h"
#include "mount/cloudmountcache.h"
#include "tests/facade/facadetest.h"
#include "tests/platform/peer.h"

namespace {

// The environment variable through which run() hands the order to the separate process.
constexpr char Order[] = "LAST_CLICK";
// The positions matter: isMounted() compares with the second entry and isClassic() with the third.
// The disk is what remains.
const QString ways[] = {"disk", "mounted drive", "classic tree"};

// A book that doesn't hold exactly two tasks gives false. So a wait with this function also covers
// the time until both the upload and the download have been added.
bool areAll(const TaskBook& book, task::State wanted) {
    const auto tasks = book.all();
    return tasks.size() == 2 && std::all_of(tasks.begin(), tasks.end(), [wanted](const CloudFileBasePtr& task) {
               return task::state(task->status) == wanted;
           });
}

// A host with one upload and one download: on the disk, the mounted drive or the classic tree.
class Host {
public:
    // Takes the process from its settings through the login to the loaded tasks. Both processes of
    // a round run the same steps with the same data folder, so the second one finds the tasks that
    // the first one has left.
    explicit Host(const QJsonObject& order) : m_order(order), m_way(order["way"].toString()) {
        const QString data = order["data"].toString();
        NetClient::setPausePercent(0);
        DbBase::setDataFolder(data);
        SettingsSingleton::instance()->open(data + "/settings.json");
        EXPECT_TRUE(AccountNetConfig::instance()->load(order["service"].toObject()));
        connectRooms();
        AccountLogin::AccountData record;
        AccountLogin::LoginResult result;
        record.password = Cloud::Password;
        EXPECT_TRUE(AccountInterface::loginAccount(Cloud::Account, result, record, "LastClicks", true));
        QVector<RouterAddr> routes;
        QString json;
        // The routes are fetched here and handed to the account manager before tasks are loaded,
        // since these may start to transfer as soon as they are there.
        EXPECT_EQ(CloudPDSNet(Cloud::Account).getRoutePolicy(Cloud::Account, routes, json), 0);
        AccountManager::instance()->setRoutes(Cloud::Account, routes);
        m_user = AccountManager::instance()->getCurrentUserID();
        // The disk and the mounted drive are loaded by the same call and work with the user's id.
        // Only the classic tree needs an account id of its own, so m_account stays -1 for the
        // others.
        if (!isClassic()) {
            ICloudDisk::instance()->loadListData();
            return;
        }
        MailAccount::remember(m_user, Cloud::Account);
        ICloud::h5SetCurrentUserId(m_user);
        m_account = m_user;
        EXPECT_TRUE(
            eventually([this] { return ICloud::instance()->onH5MailAccIdToCloudAccId(m_account = m_user) == 0; }));
    }

    TaskBook& tasks() const {
        if (isClassic()) return CloudCache::instance()->entries().book();
        return isMounted() ? CloudMountCache::instance()->book() : CloudDiskCache::instance()->book();
    }
    // Requests one upload and one download in the way that was ordered. These are the two tasks
    // that areAll() counts.
    void transfer() {
        QVector<QString> paths{m_order["file"].toString()}, unused;
        const QString root = m_order["folder"].toString(), target = m_order["data"].toString();
        CloudH5DownloadRequest request;
        request.sid = m_order["sid"].toString();
        request.name = "down";
        request.size = m_order["size"].toInt();
        request.type = CloudH5DownloadRequest::File;
        if (isClassic()) {
            ICloud::instance()->h5UploadEx(root, m_account, paths, PersonalSpace, 0, {}, {}, 0, "up");
            ICloud::instance()->downloadEx({request}, m_account, target);
        } else if (isMounted()) {
            ICloudDisk::instance()->h5MountUploadEx(root, m_user, paths, unused, MountedPds, 0, {}, {}, 0, "up", {},
                                                    {});
            ICloudDisk::instance()->mountDownloadEx({request}, m_user, target, "down");
        } else {
            ICloudDisk::instance()->h5UploadEx(root, m_user, paths, unused, PersonalSpace, 0, {}, {}, 0, "up", {}, {},
                                               0, {}, {}, 0, {});
            ICloudDisk::instance()->downloadEx({request}, m_user, target, {});
        }
    }
    // The operation covers one list at a time, so a click on all tasks takes two calls. Both must
    // survive the end of the process.
    void click(int operation) {
        for (const int list : {UploadList, DownloadList})
            if (isClassic())
                ICloud::instance()->h5OperateTransferEx(m_user, list, operation, {}, 0, {});
            else
                ICloudDisk::instance()->h5OperateTransferEx(m_user, list, operation, QVector<QString>(), {}, 0, {});
    }

private:
    bool isClassic() const { return m_way == ways[2]; }
    bool isMounted() const { return m_way == ways[1]; }

    const QJsonObject m_order;
    const QString m_way;
    int m_user = -1, m_account = -1;
};

}  // namespace

// Not a test: this is what the separate process runs.
TEST(HostThatEnds, DISABLED_RightAfterAClick) {
    const QJsonObject order = QJsonDocument::fromJson(qgetenv(Order)).object();
    Host host(order);
    const int click = order["click"].toInt();
    const bool isNext = order["isNext"].toBool();
    // Only the first process requests transfers. The second would otherwise add tasks of its own,
    // and the state of the old ones would prove nothing.
    if (!isNext) {
        host.transfer();
        // The click has to meet tasks that are already running, or a pause could be confused with
        // a task that hasn't begun.
        ASSERT_TRUE(eventually([&] { return areAll(host.tasks(), task::State::Running); }));
        // "Start all" only has an effect on held tasks. So both are paused first, and the test
        // waits until they are.
        if (click == StartAll) {
            host.click(PauseAll);
            ASSERT_TRUE(eventually([&] { return areAll(host.tasks(), task::State::Held); }));
        }
        // Nothing waits for the effect of this click: the process begins to end right after it,
        // and the click must have been stored by then.
        host.click(click);
    } else {
        // First the stored tasks have to be loaded. Waiting separately shows in the output whether
        // tasks were lost or have the wrong state.
        ASSERT_TRUE(eventually([&] { return host.tasks().all().size() == 2; }));
        const auto wanted = click == PauseAll ? task::State::Held : task::State::Running;
        EXPECT_TRUE(eventually([&] { return areAll(host.tasks(), wanted); }));
    }
    ProcessEnd::begin();
}

// Each round runs two processes with the same order, one that clicks and one that looks. The
// service in this process stays the same for both.
class LastClicks : public ServiceTest {
protected:
    // The output of the separate process becomes the failure's message, since its checks would
    // otherwise be invisible here.
    static testing::AssertionResult run(const QJsonObject& order) {
        QProcess process;
        process.setProcessChannelMode(QProcess::ForwardedErrorChannel);
        startPeer(process, "HostThatEnds.*", {{Order, QJsonDocument(order).toJson(QJsonDocument::Compact)}});
        const bool hasEnded = process.waitForFinished(60'000);
        const QByteArray output = process.readAllStandardOutput();
        // The exit code would also be 0 if no test had run.
        if (hasEnded && process.exitCode() == 0 && output.contains("PASSED  ] 1 test"))
            return testing::AssertionSuccess();
        return testing::AssertionFailure() << output.toStdString();
    }
};

TEST_F(LastClicks, ForAllTasksCountAtTheNextStart) {
    constexpr int Size = 1'000'000;
    service.drive().put("down", Size);
    // Each way downloads from its own drive, so both drives need the file.
    service.mounted().put("down", Size);
    // At this speed the files are still on their way when the click comes. A finished task could
    // be neither paused nor started.
    service.slow(20'000);
    char content = 'a';  // new in each round: the service would need no bytes of a known content
    for (const QString& way : ways)
        for (const int click : {PauseAll, StartAll}) {
            // The name separates the six rounds: it is the data folder and also holds the file to
            // upload.
            const QString name = way + QString::number(click);
            Drive drive = way == ways[1] ? service.mounted() : service.drive();
            QJsonObject order{{"way", way}, {"click", click}, {"folder", Root}, {"size", Size}};
            order["service"] = service.clientSettings();
            order["file"] = put(name + "/up", QByteArray(Size, content++));
            order["data"] = dir.filePath(name);
            order["sid"] = drive.id("down");
            EXPECT_TRUE(run(order)) << name.toStdString();
            // Everything else in the order stays the same, above all the data folder.
            order["isNext"] = true;
            EXPECT_TRUE(run(order)) << name.toStdString();
        }
}
