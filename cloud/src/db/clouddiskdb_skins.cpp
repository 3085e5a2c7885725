// The table of skins.
#include "db/clouddiskdb.h"
#include "db/clouddisktables.h"

namespace {
enum SkinColumn {
    Name,
    ServiceState,
    H5State,
    StartTime,
    EndTime,
    Version,
    Md5,
    Url,
    Path,
    IsZipComplete,
    IsPush,
    ConfigInfo,
};
}  // namespace

const Table<ChangeSkinInfo>& skins() {
    using Skin = ChangeSkinInfo;
    static const auto& table = *new Table<Skin>(
        "ChangeSkin", {
                          {"Id", "INTEGER PRIMARY KEY NOT NULL", NoSelector, field<&Skin::Id>()},
                          {"skinId", "TEXT", NoSelector, field<&Skin::skinId>()},
                          {"skinName", "TEXT", Name, field<&Skin::skinName>()},
                          {"serviceState", "INTEGER", ServiceState, field<&Skin::serviceState>()},
                          {"h5State", "INTEGER", H5State, field<&Skin::h5State>()},
                          {"startTime", "TEXT", StartTime, field<&Skin::startTime>()},
                          {"endTime", "TEXT", EndTime, field<&Skin::endTime>()},
                          {"skinVersion", "TEXT", Version, field<&Skin::skinVersion>()},
                          {"skinMd5", "TEXT", Md5, field<&Skin::skinMd5>()},
                          {"skinUrl", "TEXT", Url, field<&Skin::skinUrl>()},
                          {"skinPath", "TEXT", Path, field<&Skin::skinPath>()},
                          {"isZipComplete", "INTEGER", IsZipComplete, field<&Skin::isZipComplete>()},
                          {"isPush", "INTEGER", IsPush, field<&Skin::isPush>()},
                          {"configInfo", "INTEGER DEFAULT 0", ConfigInfo, field<&Skin::configInfo>()},  // holds a text
                      });
    return table;
}

int CloudDiskDb::addChangeSkinInfo(ChangeSkinInfo& skin) { return skins().insert(*this, skin); }
bool CloudDiskDb::addChangeSkinInfo(const QVector<ChangeSkinInfo>& list) {
    return writeEach(*this, list, [this](const ChangeSkinInfo& skin) { return skins().insert(*this, skin) != -1; });
}

bool CloudDiskDb::modifyChangeSkinInfo(const ChangeSkinInfo& skin) {
    return skins().store(*this, skin, {Name, ServiceState, StartTime, EndTime, Version, Md5, Url}, "skinId");
}
bool CloudDiskDb::modifyChangeSkinInfoBarringh5Status(const ChangeSkinInfo& skin) {
    return skins().store(*this, skin,
                         {Name, ServiceState, StartTime, EndTime, Version, Md5, Url, Path, IsZipComplete, IsPush},
                         "skinId");
}
bool CloudDiskDb::modifyChangeSkinStatus(const QString& skinId, int h5State) {
    return skins().change(*this, {{H5State, h5State}}, "skinId", skinId);
}
bool CloudDiskDb::modifyChangeSkinZipComplete(const QString& skinId, const QString& skinPath, int isZipComplete,
                                              QString configInfo) {
    return skins().change(*this, {{Path, skinPath}, {IsZipComplete, isZipComplete}, {ConfigInfo, configInfo}}, "skinId",
                          skinId);
}
bool CloudDiskDb::modifyChangeSkinIsPush(const QString& skinId, int isPush) {
    return skins().change(*this, {{IsPush, isPush}}, "skinId", skinId);
}

bool CloudDiskDb::fetchChangeSkinInfo(QVector<ChangeSkinInfo>& list) { return skins().fetch(*this, list, {}); }
bool CloudDiskDb::fetchChangeSkinInfoByStatus(QVector<ChangeSkinInfo>& list, int h5State) {
    const int before = list.size();
    if (!skins().fetch(*this, list, "WHERE h5State=?", h5State)) return false;
    for (int i = before; i < list.size(); ++i) list[i].Id = ChangeSkinInfo().Id;
    return true;
}
