// Requests for the size and the free space of an account's disk, in JSON and in XML. All sizes are in MiB.
#include "service/api/classic.h"
#include "service/api/endpoints.h"

namespace cloudservice {
namespace {

// Answers four requests about an account's disk and state, one in JSON and three in XML. sizes()
// takes the total from the account's details and the used space from its personal files, and three
// handlers write two of the numbers each: either total and free, or total and used. The fourth
// only tells whether the account is locked.
struct Sizes {
    qint64 total, used;
    // Negative if more is used than the account's size allows.
    qint64 free() const { return total - used; }
};

Sizes sizes(Backend& backend, const Account& account) {
    // Rounds up to whole MiB: 1 byte gives 1, 1048576 bytes give 1, and 1048577 bytes give 2.
    return {account.details.diskSizeMib, (backend.spaces.personal(account.name).used() + (1 << 20) - 1) >> 20};
}

QJsonValue personalDisk(JsonCall& call) {
    refuseIf(
        call.text("account") != call.account.name || call.text("userDomainId") != call.account.details.userDomainId,
        "the account or its domain id isn't the login's");
    const Sizes disk = sizes(call.backend, call.account);
    return QJsonObject{{"freeDiskSize", QString::number(disk.free())}, {"diskSize", QString::number(disk.total)}};
}

void diskInfo(XmlCall& call) {
    requireOwn(call, "MSISDN");
    const Sizes disk = sizes(call.backend, call.account);
    addText(call.result, "diskSize", QString::number(disk.total));
    addText(call.result, "freeDiskSize", QString::number(disk.free()));
}

void serviceDiskInfo(XmlCall& call) {
    const Sizes disk = sizes(call.backend, call.account);
    QDomElement info = addElement(call.result, "serviceDiskInfo");
    addText(info, "usedSize", QString::number(disk.used));
    addText(info, "totalSize", QString::number(disk.total));
}

void userInfo(XmlCall& call) {
    requireOwn(call, "MSISDN");
    addText(call.result, "userState", call.account.details.locked ? "2" : "1");
}

}  // namespace

void addDisk(Api& api) {
    api.json("/disk/getPersonalDiskInfo", personalDisk);
    api.xml("IUser", "getDiskInfo", diskInfo);
    api.xml("IUser", "getServiceDiskInfo", serviceDiskInfo);
    api.xml("IUser", "getUserInfoByMsisdn", userInfo);
}

}  // namespace cloudservice
