// Requests for the mounted drive, which has an address of its own: that of the module "mount". An account only has the
// drive after a client has switched it on.
#include "service/api/endpoints.h"
#include "service/api/files.h"

namespace cloudservice {
namespace {

void requireOwner(const JsonCall& call, const char* member) {
    if (call.text(member) != call.account.details.userDomainId)
        throw Refusal{Problem::NoRight, "the drive is another user's"};
    if (call.account.details.mountState == AccountDetails::MountSwitchedOff)
        throw Refusal{Problem::Other, "the service is switched off for this user", "11020010"};
}

QJsonValue drive(JsonCall& call) {
    requireOwner(call, "owner");
    const Space& space = mountedSpace(call);
    const qint64 total = call.account.details.diskSizeMib << 20;
    const QString now = QDateTime::currentDateTimeUtc().toString(Qt::ISODateWithMs);
    return QJsonObject{{"driveId", "drive-" + call.account.details.userDomainId},
                       {"status", 1},
                       {"reason", 0},
                       {"owner", call.account.details.userDomainId},
                       {"ownerType", "1"},
                       {"createdAt", now},
                       {"updatedAt", now},
                       {"usedSize", double(space.statistics(Space::Root).size)},
                       {"totalSize", double(total)}};
}

QJsonValue enable(JsonCall& call) {
    requireOwner(call, "owner");
    call.backend.accounts.change(call.account.name,
                                 [](AccountDetails& details) { details.mountState = AccountDetails::MountOn; });
    return QJsonObject();
}

QJsonValue hashAlgorithm(JsonCall& call) {
    requireOwner(call, "userId");
    return QJsonObject{{"hashName", call.account.details.mountHashAlgorithm}};
}

// Returns a token with which an account can sign in to another service. The request's body names the account.
QByteArray specialToken(Backend& backend, const QDomElement& root) {
    const QString account = root.firstChildElement("account").text();
    if (!backend.accounts.find(account)) throw Refusal{Problem::NotFound, "there is no such account"};
    const QString source = root.firstChildElement("toSourceId").text();
    return ("<resultCode>104000</resultCode><token>" + backend.tickets.issue(account, source) + "</token>").toUtf8();
}

}  // namespace

// Requests in `plain` needn't have the mounted drive's module type. Those in `unknown` don't exist for this drive.
Space& mountedSpace(const JsonCall& call) {
    static const QStringList plain{"/file/getDownloadUrl", "/task/get", "/revision/restoreRevision"};
    static const QStringList unknown{"/file/batchCreate", "/file/batchComplete", "/file/batchGetDownloadUrl",
                                     "/file/checkExists"};
    const QString& path = call.request.path;
    refuseIf(unknown.contains(path), "this drive has no " + path);
    refuseIf(call.request.header("x-yun-module-type") != "103" && !plain.contains(path),
             "the mounted drive's module type is 103");
    if (call.account.details.mountState != AccountDetails::MountOn)
        throw Refusal{Problem::Other, "the drive has not been created yet", "11020006"};
    return call.backend.spaces.mounted(call.account.name);
}

void addMounted(Api& api) {
    api.json("/drive/get", drive);
    api.json("/drive/enable", enable);
    api.json("/getContentHashAlgorithm", hashAlgorithm);
    api.root("/tellin/querySpecToken.do", specialToken);
}

}  // namespace cloudservice
