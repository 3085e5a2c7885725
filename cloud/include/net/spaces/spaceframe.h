#pragma once
// The common part of the classic API's clients for families, groups and the safe box.
//
// Each client derives from SpaceNet, and gives it a SpaceFacts with what differs between the spaces: the route, the
// names of some members in request bodies, and the requests that SpaceNet's public functions send.
//
// All other operations are in the clients themselves, which can use the protected functions below.
#include <QJsonArray>
#include <QJsonObject>

#include "base/api.h"
#include "net/classic/cloudnetbase.h"

struct SpaceFacts {
    int businessType;
    const char* module;  // the name of the space's route
    net::FixedPorts ports;
    // The safe box has no values for the following members, because its requests are XML. The examples are a family's:
    // {"commonAccountInfo": {"account": ..., "accountType": ...}, "cloudID": ...}
    const char* accountBlock = "";  // "commonAccountInfo"
    const char* accountKey = "";    // "account"
    const char* spaceKey = "";      // "cloudID"
    const char* detailKey = "";     // the name of the space's id in queryCloudDetail()
    const cloudcore::Request *uploadTask = nullptr, *taskState = nullptr, *detail = nullptr;
};

class CLOUD_API SpaceNet : public CloudNetBase {
public:
    // Asks how much the service has of an interrupted upload. Leaves info unchanged if the service doesn't know the
    // upload.
    qint64 getSyncUploadTaskInfo(const QSharedPointer<CloudFile>& task,
                                 QSharedPointer<CloudNetUploadInfo>& info) override;
    qint64 queryAsyncTask(const QString& taskId, AsyncTaskInfo&, QString baseAddress) override;
    // Asks for facts about the space itself, and adds them to details. Each value becomes a text.
    qint64 queryCloudDetail(const QString& spaceId, const QString& accountUserId,
                            QMap<QString, QString>& details) override;

protected:
    SpaceNet(const SpaceFacts& facts, const QString& account);

    // ---- the first members of request bodies ----
    QJsonObject accountBlock();
    // Returns accountBlock(), and adds the space's id and the path if they aren't empty.
    QJsonObject bodyFor(const QString& spaceId, const QString& path = {});

    // ---- common operations of families and groups ----
    // The space's client passes this function to askUploadUrl(). It adds `file`, which describes the file, to the body,
    // and members that only this space wants.
    using Complete = std::function<void(QJsonObject& body, QJsonObject file)>;
    qint64 askUploadUrl(const Request&, const CloudNetUploadRequestParam&, const QString& spaceId, const HashProgress&,
                        const Complete& complete, CloudNetUploadResponse&);
    qint64 askDownloadUrl(const Request&, const QJsonObject& body, QString& url, QString& cdnUrl);
    // Asks for one page of a list and calls take() for each entry. total receives the number of entries on all pages.
    qint64 askPage(const Request&, const QJsonObject& body, const char* totalKey, int& total, const char* listKey,
                   const std::function<void(const QJsonObject& entry)>& take);
    void placeMember(CloudFileBase& member, const QString& spaceId) const;
    // Starts a batch task, such as copying many files, on which the service works in the background. The request goes
    // to this space's address, or to routeUrl if opCloudContentReq has one and its routeMode is 0.
    qint64 startBatchTask(const Request&, const opCloudContentReq&, const QJsonObject& body, QString& taskId);

    // Sorts the ids of a request into done and failed. code: the request's result. refused: the ids that the answer
    // lists as failed. Returns code if the whole request failed, Failed if no id is done, else 0. Ignores empty ids.
    static qint64 sortOut(qint64 code, QStringList ids, QStringList refused, QStringList& done, QStringList& failed);

private:
    const SpaceFacts* m_facts;  // not a reference, so that clients can be assigned
};

namespace spaces {

// These functions return Requests for families and groups, whose answers are JSON.
cloudcore::Request jsonRequest(const char* name, const char* path);
cloudcore::Request uploadUrlRequest(const char* name, const char* path);  // three attempts, a second apart
cloudcore::Request batchTaskRequest(const char* name, const char* path);
// For queryCloudDetail(). Unlike the Requests above, it expects a PDS answer if the caller sets no other envelope().
cloudcore::Request detailRequest(const char* name, const char* path);

// Converts the service's reason for a failed entry into a code. Without a reason the entry succeeded, and the result is
// Success. An unknown text gives Failed.
qint64 readReason(const QString& reason);

// Counts the files and folders for which a batch task of the service has failed, and keeps the first reason that says
// more than "failed".
struct TaskFailures {
    int count = 0;
    qint64 firstReason = 0;  // 0: none so far

    void add(const QString& reason);  // one entry's reason; empty if it succeeded
    // Returns `result`, the service's result for the whole task. If that only says that some entries failed, returns
    // firstReason instead, unless it is 0.
    qint64 explain(qint64 result) const;
};

// Returns the ids that aren't empty, as a JSON array.
QJsonArray idList(const QStringList& ids);
void addIds(QJsonObject& body, const char* key, const QStringList& ids);  // adds nothing if all ids are empty

// Calls read() for each entry of list and adds the results to nodes. If read() returns null, stops there and returns
// Failed; nodes keeps the entries before it.
using ReadEntry = std::function<CloudFileBasePtr(const QJsonObject& entry)>;
qint64 readEntries(const QJsonValue& list, const ReadEntry& read, QVector<CloudFileBasePtr>& nodes);

// These functions read a value. A missing value, or one of another type, gives an invalid time, 0 or no texts.
QDateTime time(const QJsonValue& fourteenDigits);
qint64 number(const QJsonValue& value);  // a number, or a text that holds one
// Adds the texts in list to texts, except empty ones.
void addTexts(const QJsonValue& list, QStringList& texts);

}  // namespace spaces
