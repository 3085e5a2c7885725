// Requests for the host's pages. The pages read the service's answers themselves.
#include "base/records/namedmembers.h"
#include "net/pds/pdsdrivenet.h"

namespace {

using Login = Request::Login;

constexpr int RevisionPageSize = 100;

const Request Revisions = Request("CloudPDSNet::getFileVerInfo", "/revision/listRevision").login(Login::Anyone);
const Request Copy = Request("CloudPDSNet::createAsyncTaks", "/file/batchCopy").login(Login::Anyone);
const Request VideoPreview =
    Request("CloudPDSNet::getVideoDataInformation", "/videoPreview/getPreviewInfo").login(Login::Anyone);
const Request Category = Request("CloudPDSNet::getIndividualContent", "/file/search").login(Login::Anyone);
const Request Timeline = Request("CloudPDSNet::getIndividualContent(timeline)", "/timeline/get").login(Login::Anyone);

const QJsonArray ThumbnailStyles{"Small", "Big", "Middle", "Large"};

QJsonObject pageInfo(const IndividualContent& request) { return MEMBERS_OF(request, pageSize, pageCursor); }

QJsonObject categoryBody(const IndividualContent& request, const QString& category) {
    static const QMap<int, QString> orders{{IndividualContent::ByUpdate, "updated_at"},
                                           {IndividualContent::ByName, "name"},
                                           {IndividualContent::BySize, "size"},
                                           {IndividualContent::ByCreation, "created_at"},
                                           {IndividualContent::ByShooting, "created_at"}};
    return {{"thumbnailStyleList", ThumbnailStyles},
            {"recursive", request.recursive},
            {"parentFileId", request.parentFileId},
            {"categoryList", QJsonArray{category}},
            {"orderBy", orders.value(request.sortType, "")},
            {"orderDirection", request.descending ? "DESC" : "ASC"},
            {"pageInfo", pageInfo(request)}};
}

}  // namespace

qint64 PdsDriveNet::getFileVerInfo(const QString& fileId, const QString&, QString& answer) {
    const QJsonObject firstPage{{"pageSize", RevisionPageSize}, {"pageCursor", ""}};
    return askForPage(Revisions, inSafeBox(Call(QJsonObject{{"fileId", fileId}, {"pageInfo", firstPage}})), answer);
}

qint64 PdsDriveNet::createAsyncTaks(const H5TransferContentsPDSParam& request, QString& answer) {
    return askForPage(Copy, copyCall(request), answer);
}

qint64 PdsDriveNet::getVideoDataInformation(const H5VideoDataParam& request, QString& answer) {
    QJsonObject body = MEMBERS_OF(request, userId, fileId, category, expireSec);
    if (!request.qualityList.isEmpty()) body["qualityList"] = QJsonArray::fromStringList(request.qualityList);
    return askForPage(VideoPreview, inSafeBox(Call(body)), answer);
}

qint64 PdsDriveNet::getIndividualContent(const IndividualContent& request, QString& answer) {
    static const QMap<int, QString> categories{{IndividualContent::Audio, "audio"},
                                               {IndividualContent::Video, "video"},
                                               {IndividualContent::Documents, "doc"}};
    if (request.contentType == IndividualContent::Timeline) {
        if (m_accountData.userDomainId.isEmpty()) refreshAccount();  // AccountManager may know the id now
        return askForTimeline(request, answer);
    }
    const QString category = categories.value(request.contentType);
    if (category.isEmpty()) return net::Failed;
    return askForPage(Category, Call(categoryBody(request, category)), answer);
}

QJsonObject PdsDriveNet::timelineBody(const IndividualContent& request, const QString& userId) {
    return {{"thumbnailStyleList", ThumbnailStyles},
            {"userId", userId},
            {"orderBy", request.sortType == IndividualContent::ByShooting ? 2 : 1},
            {"orderDirection", request.descending ? 1 : 2},
            {"pageInfo", pageInfo(request)}};
}

qint64 PdsDriveNet::askAlbum(const QString& albumUrl, const IndividualContent& request, QString& answer) {
    Call call(timelineBody(request, m_accountData.userDomainId));
    return askForPage(Timeline, call.to(albumUrl), answer);
}
