// The commands "web" and "sendlog".
#include <QDir>
#include <QProcess>
#include <QStandardPaths>
#include <QTemporaryDir>

#include "account/accountnetconfig.h"
#include "base/files/filehash.h"
#include "disk/clouddiskmanager.h"
#include "host/command.h"
#include "host/failure.h"
#include "host/terminal.h"

// Prints the address of a web page. For a while, anybody who knows this address can use the account, so it must not get
// into the log.
void showWebPage(const Options&, const QStringList& arguments) {
    // A pointer to a member lets the table name a field of NetConfigValues without an object, so
    // the address is read only when it is needed.
    struct Page {
        const char* name;
        QString NetConfigValues::*address;
    };
    static const Page pages[] = {{"home", &NetConfigValues::webHomePage},
                                 {"recycle", &NetConfigValues::recycleBinPage},
                                 {"password", &NetConfigValues::changePasswordPage}};
    // The caller must make sure that there is an argument; this doesn't check it.
    const QString name = arguments[0];
    const auto page = std::find_if(std::begin(pages), std::end(pages),
                                   [&](const Page& page) { return name == QLatin1String(page.name); });
    if (page == std::end(pages))
        throw Failure{Failure::BadUsage, "There is no page " + name + ", only home, recycle and password."};
    QString signIn;
    require(classicClient(PersonalSpace).dynamicCast<CloudNet>()->webLoginUrl(signIn), "The page");
    const QString address = AccountNetConfig::instance()->values().*page->address;
    // The page's address becomes the tail of the sign-in address, so its special characters must
    // be encoded: "a/b?c" turns into "a%2Fb%3Fc".
    terminal::print(signIn + QString::fromLatin1(address.toUtf8().toPercentEncoding()));
}

void sendLog(const Options&, const QStringList&) {
    const QDir folder(QStandardPaths::writableLocation(QStandardPaths::AppLocalDataLocation));
    // Its destructor deletes the folder with the archive, also when a Failure is thrown. The
    // archive therefore exists only while this function runs.
    const QTemporaryDir parcel;
    const QString archive = parcel.filePath("log.zip");
    QStringList command{"a", "-tzip", archive};
    for (const QString& log : folder.entryList({"log*"}, QDir::Files)) command << folder.filePath(log);
    QProcess packer;
    packer.setStandardOutputFile(QProcess::nullDevice());
    packer.start("7z", command);
    // With -1 there is no time limit. waitForFinished() also returns false if 7z couldn't be
    // started, so a missing program and an exit code other than 0 end in the same message.
    if (!packer.waitForFinished(-1) || packer.exitCode() != 0)
        throw Failure{Failure::General, "The log can't be packed; that takes the program 7z."};

    const NetConfigValues config = AccountNetConfig::instance()->values();
    H5UploadLogParam log;
    log.account = currentAccount();
    // Size and digest describe the finished archive, so both must be taken after 7z has ended.
    log.size = int(QFileInfo(archive).size());
    log.digest = FileHash(archive, QCryptographicHash::Md5);
    log.client = config.clientVersion;
    log.deviceId = config.deviceId;
    log.filePath = archive;
    if (CloudDiskManager::instance()->uploadLogFileNew(log) != 0)
        throw Failure{Failure::General, "The service didn't take the log."};
    terminal::print("The service has the log now, " + sizeText(log.size) + ".");
}
