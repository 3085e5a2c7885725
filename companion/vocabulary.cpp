/*
 * Keeps, for each of four links, a table of the words a host may send, and checks messages against
 * it. complaint() looks the word up, then tests the object behind it in turn: whether it parses,
 * whether its layout is the link's, and whether its members are those listed, with the right
 * types. The first test that fails supplies the returned text, so later faults stay unmentioned.
 * The answers stand in the same tables, but the checks don't use them.
 */
#include "companion/vocabulary.h"

#include <QJsonDocument>

namespace companion {
namespace {
const char* const Done = "{}";
// Echo and NoObject are both null and differ only in their place in a Word: Echo is an answer,
// NoObject a member list. The compiler wouldn't notice if they were swapped.
const char* const Echo = nullptr;
const char* const NoObject = nullptr;

// Macros, because only adjacent literals are joined at compile time, not pointers. The blanks at
// their ends keep names apart: without them "VersionSource" and "CutoverStatus#" would become one
// name. Doubled blanks don't matter, as simplified() reduces them to one.
#define LOGIN "UserName Token DeviceId ChannelSrc DeviceInfo VersionSource "
#define PAGE_OF_LIST "account dataType# dataRange# index# count#"
#define PERSONAL_ROUTE " personalHttpUrl? personalHttpsUrl? "

const char* const SyncLogin = LOGIN "CutoverStatus# userDomainId mountHashAlgorithm userAssetFlag#" PERSONAL_ROUTE
                                    "hashName? syncHttpUrl? syncHttpsUrl?";
// "CutOverStatus" and "HashName" are spelled with other capitals than in SyncLogin. JSON names are
// compared with case, so an object made for one of these lists draws a complaint from the other.
const char* const BackupLogin =
    LOGIN "CutOverStatus# userDomainId BelongPlatform# userAssetFlag#" PERSONAL_ROUTE "HashName?";
const char* const MountLogin = LOGIN "CutOverStatus# userDomainId userAssetFlag#" PERSONAL_ROUTE;
const char* const ServiceLogin =
    LOGIN "CutoverStatus# userDomainId mountHashAlgorithm userAssetFlag# syncHttpUrl? syncHttpsUrl? hashName?";

const char* const Status =
    R"({"account": "$account", "enable": 1, "status": 1, "message": "", "syncCount": 3, "isSyncDirExsit": true})";
const char* const Transfers = R"({"account": "$account", "transCount": 2, "waitCount": 1, "dataType": 1,
    "dataRange": 0, "totalRecord": 0, "startIndex": 0, "endIndex": 0, "records": []})";
}  // namespace

// The header's extern declaration makes this constant visible to other source files. Its map is
// filled while the program starts, so static objects elsewhere must not read it in their
// constructors.
const Link SyncFolder{
    "SYNC_SHAER_MEMORY",
    "CLOUD_SHAER_MEMORY",
    "Global\\__SYNC_SERVER_READY_EVENT__",
    Link::Indented,
    {{"checkOnline", {NoObject, Done}},
     {"closeSyncDisk", {NoObject, Done}},
     {"immediatelySync", {NoObject, Done}},
     {"logonAccount", {SyncLogin, Done}},
     {"updateAccount", {SyncLogin, Done}},
     {"logoutAccount", {"UserName", Done}},
     {"getMacroStatus", {"account personalDiskFreeSize#", Status}},
     {"getTransferInfo", {PAGE_OF_LIST, Transfers}},
     {"getOptionRecord", {PAGE_OF_LIST, Transfers}},
     {"getTaskStatus", {"account optType#", R"({"taskStatus": 2})"}},
     {"onOffNSD", {"account operation#", Done}},
     {"setSyncDiskState", {"account operation# SyncDiskPath", Done}},
     {"openSyncGuide", {"account syncDir operType# createMode", R"({"account": "$account", "status": 1})"}},
     {"getSyncLocalDir", {"account sid", R"({"SyncDiskPath": "/home/sync"})"}},
     {"checkCloudSyncDirEmpty", {"account", R"({"isCloudSyncDirEmpty": true})"}},
     {"clearSyncTask", {"account", Done}},
     {"removeSyncTask", {"account taskId", Done}},
     {"removeTransferTask", {"account syncids[", Done}},
     {"getTaskServerPath", {"taskid#", R"("/Trips")"}},
     {"startDetection", {"cloudPath localPath", Done}},
     {"repairCacheTree", {"", Done}},
     {"getCloudSyncDiskDirInfo", {"*", R"({"files": 7})"}},
     {"syncReloadProxy", {"newType#", Done}},
     {"setSyncConfig",
      {"account status# reason# SyncDiskPath noticeEvent# virtualDisk# quickEntry# interval#",
       R"({"account": "$account"})"}},
     {"getSyncConfig",
      {"account", R"({"account": "$account", "status": 1, "reason": 0, "SyncDiskPath": "/home/sync"})"}},
     {"refixedSyncData", {"account sid", Done}}}};

// The same word may need other members here than in SyncFolder. For example, getMacroStatus with
// "personalDiskFreeSize" passes there, but is refused here as something nobody asked for.
const Link BackupDisk{
    "BACKUP_SHAER_MEMORY",
    "CLOUD_HOST_SHAER_MEMORY",
    "Global\\__BACKUP_SERVER_READY_EVENT__",
    Link::Indented,
    {{"checkOnline", {NoObject, Echo}},
     {"closeBackupDisk", {NoObject, Done}},
     {"logonAccount", {BackupLogin, Done}},
     {"updateAccount", {BackupLogin, Done}},
     {"logoutAccount", {"UserName", Done}},
     {"getMacroStatus", {"account", Status}},
     {"getTransferInfo", {PAGE_OF_LIST, Transfers}},
     {"getTaskStatus", {"account", R"({"account": "$account", "taskStatus": 2})"}},
     {"setConfig", {"account operation#", Done}},
     {"getConfig", {"account", R"({"account": "$account", "operation": 1})"}},
     {"clearBackupTask", {"account type#", Done}},
     {"removeBackupTask", {"account taskId", Done}},
     {"backupReloadProxy", {"newType#", Done}},
     {"addBackupDir", {"account type# path pathNew WXORQQNumber", Done}},
     {"delBackupDir", {"account type# pathKey path", Done}},
     {"modifyBackupDir", {"account type# path pathNew pathKey WXORQQNumber", Done}},
     {"getBackupDirList", {"account", R"({"list": [{"type": 1, "path": "/home/photos", "pathKey": "p1"}]})"}},
     {"getBackupCloudDirList", {"account type# WXORQQNumber", R"({"list": []})"}},
     {"getBackupCloudPath",
      {"account type# pathKey path",
       R"({"type": 1, "pathKey": "p1", "path": "/home/photos", "cloudPath": "/Photos"})"}},
     {"isCustomBackupDir", {"account type#", R"({"type": 1, "WXORQQNumber": "", "path": "/home/photos"})"}}}};

const Link MountedDisk{nullptr,
                       nullptr,
                       nullptr,
                       Link::Indented,
                       {{"checkOnline", {NoObject, Echo}},
                        {"logonAccount", {MountLogin, Done}},
                        {"updateAccount", {MountLogin, Done}},
                        {"logoutAccount", {"UserName", Done}},
                        {"unmoutDisk", {"account mountPath", Echo}},
                        {"getMountStatus", {"account mountPath", Echo}}}};

// This is the only compact link, so the order of names in its lists is part of the check. In the
// other tables, reordering names changes at most which complaint comes first.
const Link ServiceChannel{
    nullptr,
    nullptr,
    nullptr,
    Link::Compact,
    {{"checkOnline", {NoObject, Done}},
     {"logonAccount", {ServiceLogin, Done}},
     {"updateAccount", {ServiceLogin, Done}},
     {"logoutAccount", {"UserName", Done}},
     {"setSyncConfig", {"UserName status# reason# SyncDiskPath noticeEvent# virtualDisk# quickEntry# interval#", Done}},
     {"openSyncGuide",
      {"account syncDir operType# createMode", R"({"account": "$account", "syncDir": "/home/sync", "status": 1})"}},
     {"mountMirror",
      {"account mountPath onlyMount#", R"({"account": "$account", "syncDir": "/home/mirror", "status": 1})"}},
     {"unmountMirror", {"force# mountPath", Done}},
     {"getMountPath", {"account operType#", R"({"syncDir": "/home/mirror"})"}},
     {"pushTransferCount", {"account transCount# waitCount#", Done}},
     {"mountReloadProxy", {"newType#", Done}},
     {"closeMirrorServerExe", {"mountPath", Done}}}};

namespace {
// An unmarked name passes its own last letter, which ends up as a text, just like "?".
QJsonValue::Type typeBehind(char mark) {
    return mark == '#' ? QJsonValue::Double : mark == '[' ? QJsonValue::Array : QJsonValue::String;
}

// Works on its own copy of the object and takes out each listed member, so that whatever remains
// at the end is unexpected. With "account taskId" and {"account": "a", "taskId": 5}, the account
// passes, but the number 5 isn't a text, so taskId is reported.
QByteArray complaintAboutMembers(const char* members, QJsonObject object) {
    for (QByteArray name : QByteArray(members).simplified().split(' ')) {
        // An empty list still splits into one empty name, on which back() must not be called. Such
        // a list, as for repairCacheTree, demands an object without members.
        if (name.isEmpty()) continue;
        const char mark = name.back();
        if (mark == '#' || mark == '[' || mark == '?') name.chop(1);
        const QJsonValue value = object.take(name);
        if (value.isUndefined() && mark == '?') continue;
        // A missing member has the type Undefined, which typeBehind() never returns, so this one
        // test covers both cases. A "?" member that is present must still be a text; null won't
        // do.
        if (value.type() != typeBehind(mark)) return name + " is missing or of another type";
    }
    return object.isEmpty() ? QByteArray() : object.keys().join(' ').toUtf8() + ": nobody asked for that";
}

// Returns whether the object in `body` has its members in the order of `members`.
bool isOrdered(const char* members, const QByteArray& body) {
    int position = 0;
    for (QByteArray name : QByteArray(members).simplified().split(' ')) {
        while (!name.isEmpty() && strchr("#[?", name.back())) name.chop(1);
        // The quotes and the colon keep "type" from matching inside "operType". For "force#
        // mountPath" and {"mountPath":"/m","force":1}, force is found at 18; mountPath isn't found
        // from there on, yet occurs earlier, so the order is wrong. An absent name leaves the
        // position as it is.
        const int found = body.indexOf('"' + name + "\":", position);
        if (found < 0 && body.contains('"' + name + "\":")) return false;
        position = qMax(position, found);
    }
    return true;
}
}  // namespace

QByteArray complaint(const Link& link, const QByteArray& word, const QByteArray& body) {
    const auto known = link.words.constFind(word);
    if (known == link.words.constEnd()) return "unknown word";
    if (!known->members) return body.isEmpty() ? QByteArray() : "nothing may follow this word";
    const QJsonDocument document = QJsonDocument::fromJson(body);
    if (!document.isObject()) return "no object follows";
    // QJsonObject sorts its members, so an indented body must equal Qt's own output to the byte,
    // final newline included. A compact body may have another order, and only its length can be
    // compared: an extra blank makes it longer than Qt's output. The order is then checked in the
    // body itself, since the parsed document has lost it.
    const bool isLaidOut =
        link.layout == Link::Indented
            ? document.toJson() == body
            : document.toJson(QJsonDocument::Compact).size() == body.size() && isOrdered(known->members, body);
    if (!isLaidOut) return "the object is laid out in another way";
    return qstrcmp(known->members, "*") == 0 ? QByteArray() : complaintAboutMembers(known->members, document.object());
}

}  // namespace companion
