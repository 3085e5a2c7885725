#include "net/spaces/groupdynamicpublish.h"

#include <QFileInfo>
#include <QJsonDocument>
#include <QRegularExpression>
#include <QSet>

#include "account/accountnetconfig.h"
#include "base/files/uploadable.h"
#include "base/refused.h"
#include "dynamicapi.h"

namespace {

constexpr int LongestText = 1000;

const Request Publish =
    dynamicapi::request("GroupDynamicPublish::publishLocalDynamic", "/dynamic/circle/publishLocalDynamic")
        .login(Request::Login::HasToken);

// Finds the new post's id, which can be a number or a text. Not every answer with an id is valid JSON, so this searches
// the text.
QString findDynamicId(const QString& answer) {
    static const QRegularExpression id(R"re("dynamicId"\s*:\s*"?(\d+)"?)re");
    return id.match(answer).captured(1);
}

int typeOf(const QString& path) {
    static const QSet<QString> images{"bmp", "ilbm", "png",  "gif",  "jpeg", "jpg",
                                      "mng", "ppm",  "heic", "webp", "livp", "dng"};
    static const QSet<QString> videos{"avi", "mpeg", "mpg", "divx", "xvid", "rm",  "rmvb", "mov", "qt",  "asf",
                                      "wmv", "vob",  "3gp", "mp4",  "flv",  "avs", "mkv",  "ts",  "ogm", "nsv"};
    const QString suffix = QFileInfo(path).suffix().toLower();
    return images.contains(suffix)   ? GroupDynamicPublish::Images
           : videos.contains(suffix) ? GroupDynamicPublish::Videos
                                     : GroupDynamicPublish::Other;
}

}  // namespace

GroupDynamicPublish::GroupDynamicPublish(const QString& account) : CloudNetBase(account) {}

qint64 GroupDynamicPublish::publishLocalDynamic(const QString& groupId, int assetsNum, int dynamicType, QString content,
                                                QString dstCatalogId, QString& dynamicId) {
    dynamicId.clear();
    if (groupId.isEmpty()) return REFUSED(net::Failed) << " GroupDynamicPublish publishLocalDynamic groupId is empty";
    if (checkLogin(Publish) != net::Success) return net::Failed;  // the login also gets the route
    const net::Endpoint route = dynamicapi::route(*this);
    if (route.base.isEmpty()) return net::Failed;

    QJsonObject body{{"groupId", groupId},
                     {"assetsNum", assetsNum},
                     {"dynamicType", dynamicType},
                     {"deviceId", AccountNetConfig::instance()->values().deviceId}};
    content.truncate(LongestText);
    // If the text was cut inside a surrogate pair, the body would no longer be valid.
    if (!content.isEmpty() && content.at(content.size() - 1).isHighSurrogate()) content.chop(1);
    if (!content.isEmpty()) body["content"] = content;
    if (!dstCatalogId.isEmpty()) body["dstCatalogId"] = dstCatalogId;
    Call call(QJsonDocument(body).toJson(QJsonDocument::Compact));
    const qint64 code = send(Publish, call.to(route).reading([&](const Reply& reply) -> qint64 {
        const QJsonDocument answer = QJsonDocument::fromJson(reply.bytes);
        const qint64 result = answer.isObject() ? dynamicapi::result(answer.object()) : net::Success;
        if (result != net::Success) return result;
        dynamicId = findDynamicId(reply.text);
        return dynamicId.isEmpty() ? net::Failed : net::Success;
    }));
    return code == net::NoToken ? net::Failed : code;
}

int GroupDynamicPublish::countBatchFiles(const QVector<QString>& paths) {
    int count = 0;
    for (const QString& path : paths)
        forEachUploadable(path, [&](const QString& file) {
            count += QFileInfo(file).isFile();
            return true;
        });
    return count;
}

int GroupDynamicPublish::calcDynamicType(const QStringList& paths) {
    int seen = Other;
    const auto see = [&](const QString& file) {
        const int type = typeOf(file);
        seen = type == Other ? Other : seen | type;
        return type != Other;
    };
    for (const QString& path : paths)
        if (!forEachUploadable(path, see)) return Other;
    return seen;
}
