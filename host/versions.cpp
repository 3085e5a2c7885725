/*
 * Lists the stored versions of a file, or makes one of them current again. Both commands turn the
 * path into a file id, send a single request through a client for the personal space, and print
 * only after require() has accepted the result code.
 */
#include "host/versions.h"

#include "host/spaces.h"
#include "host/terminal.h"
#include "net/classic/cloudnet.h"
#include "net/cloudnetfactory.h"

namespace {

QSharedPointer<CloudNetBase> clientOf(const Host& host) {
    const auto client = CloudNetFactory::create(host.account(), PersonalSpace, {});
    if (!client) throw Failure{Failure::LoginRefused, "The service no longer accepts the login."};
    return client;
}

// The space is checked first, so a command for another one fails before a drive is opened.
QString fileId(const Host& host, const QString& path) {
    if (host.space != "personal") throw Failure{Failure::General, "Only the personal disk shows versions."};
    const RemoteDrive::Item item = openDrive(host.account(), host.space)->find(path);
    if (RemoteDrive::isFolder(item)) throw Failure{Failure::General, path + " is a folder."};
    return item->getsid();
}

}  // namespace

void showVersions(Host& host, const QStringList& arguments) {
    const QString path = arguments[0];
    QVector<CloudFile> versions;
    require(clientOf(host)->getFileVerInfo(fileId(host, path), path, versions), path);
    // The widths pad on the left, so version 7 is printed after three spaces; longer values aren't
    // cut.
    for (const CloudFile& version : versions)
        host.print(QStringLiteral("%1  %2  %3")
                       .arg(version.getversion(), 4)
                       .arg(sizeText(version.size), 10)
                       .arg(version.getupdateTime().toString("yyyy-MM-dd hh:mm")));
}

void restoreVersion(Host& host, const QStringList& arguments) {
    const QString path = arguments[0];
    require(clientOf(host)->mgtFileVer(fileId(host, path), path, arguments[1]), path);
    host.print(QStringLiteral("%1 is as in version %2 again.").arg(path, arguments[1]));
}
