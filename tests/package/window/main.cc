// window SETTINGS ACCOUNT PASSWORD [FILE...]
// Uploads the files and folders to the top of the personal disk, and shows all transfers of the user.
#include <QtWidgets>

#include "account/accountinterface.h"
#include "account/accountmanager.h"
#include "account/accountnetconfig.h"
#include "base/async/processend.h"
#include "base/db/dbbase.h"
#include "base/text/errorcodemanagement.h"
#include "db/clouddiskdb.h"
#include "facade/iclouddisk.h"
#include "net/businesstype.h"
#include "net/patience.h"
#include "platform/filetruth.h"

using namespace cloudcore;  // for the names in facade/transferlists.h, such as UploadList

static std::atomic<bool> isEnding{false};  // true when the user has closed the window
static bool hasToEnd() { return isEnding; }

static int user() { return AccountManager::instance()->getCurrentUserID(); }

// Returns the list that takes commands for a row.
static ListType listOf(const QJsonObject& row) {
    switch (row["status"].toInt()) {
        case UploadFinished:
        case UploadFinishedAtOnce:
        case DownloadFinished: return FinishedList;
        case Downloading:
        case DownloadHeld:
        case DownloadWaiting:
        case DownloadPreparing: return DownloadList;
    }
    return UploadList;
}

static QString stateOf(const QJsonObject& row) {
    const QString error = row["errorStr"].toString();
    if (!error.isEmpty()) return error;
    switch (row["status"].toInt()) {
        case UploadHeld:
        case DownloadHeld: return "paused";
        case UploadWaiting:
        case DownloadWaiting: return "waiting";
        case UploadFinished:
        case UploadFinishedAtOnce: return "uploaded";
        case DownloadFinished: return "downloaded";
        case DownloadPreparing:
        case UploadPreparing: return "preparing";
        case UploadHashing: return "reading";  // the library computes the digest of a file
    }
    const double size = row["totalSize"].toDouble(), arrived = row["currentSize"].toDouble();
    return QString::number(size > 0 ? int(100 * arrived / size) : 0) + '%';
}

class TransferTable : public QAbstractTableModel {
public:
    const QJsonObject& at(int row) const { return m_rows[row]; }

    int rowCount(const QModelIndex& parent = {}) const override { return parent.isValid() ? 0 : m_rows.size(); }
    int columnCount(const QModelIndex& = {}) const override { return 2; }
    QVariant headerData(int column, Qt::Orientation direction, int role) const override {
        if (direction != Qt::Horizontal || role != Qt::DisplayRole) return {};
        return column == 0 ? "Name" : "State";
    }
    QVariant data(const QModelIndex& cell, int role) const override {
        if (role != Qt::DisplayRole) return {};
        return cell.column() == 0 ? at(cell.row())["name"].toString() : stateOf(at(cell.row()));
    }

    void refresh() {
        QMap<QString, QJsonObject> now;
        // The finished list comes last, so that no transfer is missed that ends meanwhile. Folders on their way are also
        // in it: then the first row counts.
        for (const ListType list : {UploadList, DownloadList, FinishedList}) {
            QJsonValue page;
            ICloudDisk::instance()->h5transferListNew(user(), list, {}, 1, 100, page, 0, {}, 0);
            for (const QJsonValue row : page["records"].toArray())
                if (!now.contains(row["LSID"].toString())) now[row["LSID"].toString()] = row.toObject();
        }
        // Change only what is new, so that the user's selection stays.
        for (int i = m_rows.size() - 1; i >= 0; --i) {
            const QString id = m_rows[i]["LSID"].toString();
            if (now.contains(id)) {
                m_rows[i] = now.take(id);
                continue;
            }
            beginRemoveRows({}, i, i);
            m_rows.removeAt(i);
            endRemoveRows();
        }
        if (!m_rows.isEmpty()) emit dataChanged(index(0, 0), index(m_rows.size() - 1, columnCount() - 1));
        if (now.isEmpty()) return;
        beginInsertRows({}, m_rows.size(), m_rows.size() + now.size() - 1);
        m_rows += now.values().toVector();
        endInsertRows();
    }

private:
    QVector<QJsonObject> m_rows;
};

int main(int argc, char** argv) {
    const QApplication app(argc, argv);
    const QStringList words = app.arguments();
    QDir().mkpath(DbBase::dataFolder());
    QFile lock(DbBase::dataFolder() + "/host.lock");
    if (!lock.open(QFile::ReadWrite) || !takeForMyself(lock)) {
        qCritical("%s is in use by another process, or can't be written.", qPrintable(lock.fileName()));
        return 1;
    }
    QFile settings(words.value(1));
    QString problem = "usage: window SETTINGS ACCOUNT PASSWORD [FILE...]";
    if (words.size() < 4 || !settings.open(QFile::ReadOnly) ||
        !AccountNetConfig::instance()->load(QJsonDocument::fromJson(settings.readAll()).object(), &problem)) {
        qCritical("%s", qPrintable(problem));
        return 1;
    }

    // This thread carries out all that could freeze the window, one job after the other.
    QThreadPool thread;
    thread.setMaxThreadCount(1);
    const auto inBackground = [&thread](const std::function<void()>& job) {
        thread.start([job] {
            const Patience patience(hasToEnd, Patience::Everything, 1);  // doesn't wait long for a silent service
            job();
        });
    };

    TransferTable table;
    QWidget window;
    QGridLayout layout(&window);
    QTableView view;
    view.setModel(&table);
    view.setSelectionBehavior(QAbstractItemView::SelectRows);  // else selectedRows() is empty after a click on a cell
    view.horizontalHeader()->setSectionResizeMode(QHeaderView::Stretch);
    layout.addWidget(&view, 0, 0, 1, 3);
    for (const Operation command : {Pause, Start, Stop}) {
        auto* const button = new QPushButton(command == Pause ? "Pause" : command == Start ? "Start" : "Stop");
        layout.addWidget(button, 1, command - 1);
        QObject::connect(button, &QPushButton::clicked, [&, command] {
            for (const QModelIndex& cell : view.selectionModel()->selectedRows()) {
                const QJsonObject row = table.at(cell.row());
                QVector<QString> ids;
                QVector<int> mountIds;
                if (row["mountType"] == 1)
                    mountIds << row["ID"].toInt();
                else
                    ids << row["LSID"].toString();
                inBackground([=, userId = user()] {
                    ICloudDisk::instance()->h5OperateTransferEx(userId, listOf(row), command, ids, mountIds, 0, {});
                });
            }
        });
    }
    window.resize(700, 400);
    window.show();

    QTimer refresh, save;
    QObject::connect(&refresh, &QTimer::timeout, [&] { table.refresh(); });
    QObject::connect(&save, &QTimer::timeout, [] { CloudDiskDb::instance()->excTask(); });

    const auto say = [&window](const QString& text) {
        QMetaObject::invokeMethod(&window, [&window, text] { window.setWindowTitle(text); });
    };
    inBackground([&] {
        AccountLogin::LoginResult result;
        AccountLogin::AccountData login;
        login.password = words[3];
        if (!AccountInterface::loginAccount(words[2], result, login, "window", true, hasToEnd))
            return say("The login has failed.");
        ICloudDisk::instance()->loadListData();  // always needed; transfers of an earlier run go on now
        // Not earlier: while the library makes its databases, the timers would freeze the window.
        QMetaObject::invokeMethod(&window, [&] {
            refresh.start(1000);
            save.start(200);  // saves how far the transfers are, in case this program is killed
        });
        QVector<QString> paths, results;
        for (const QString& path : words.mid(4)) paths << QDir().absoluteFilePath(path);
        const QString batch = QUuid::createUuid().toString();
        if (paths.isEmpty()) return;
        const int code = ICloudDisk::instance()->h5UploadEx("/", user(), paths, results, PersonalSpace, 0, {}, {}, 0,
                                                            batch, {}, {}, 0, {}, {}, 0, {});
        if (code != 0) say(CloudErrorDescription(code, ErrOpUpload, NodeFolder));  // for example too many files
    });
    const int exitCode = QApplication::exec();  // returns when the user closes the window
    isEnding = true;
    thread.waitForDone();
    ProcessEnd::begin();  // interrupts what still runs, so that the next run can go on with it
    return exitCode;
}
