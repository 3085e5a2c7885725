#pragma once
// The frame of the requests for the spaces beside the personal disk, on the classic API.
//
// A space is a record of facts: which route serves it, how its bodies name the account and the space, and the requests
// that differ in nothing else. SpaceNet makes of them the address and what every body begins with, and does what the
// spaces have in common. A client derives from it and adds, for each other operation, a Request, the operation's own
// fields and what is read back.
#include <QJsonArray>
#include <QJsonObject>

#include "base/api.h"
#include "net/classic/cloudnetbase.h"

struct SpaceFacts {
    int businessType;
    const char* module;  // the route that serves it
    net::FixedPorts ports;
    // What follows is missing in a space that is asked in another way.
    const char* accountBlock = "";  // {"commonAccountInfo": {"account": ..., "accountType": ...}}
    const char* accountKey = "";    // "account" in the one above
    const char* spaceKey = "";      // "cloudID"
    const char* detailKey = "";     // the same where the space itself is asked for
    const Request *uploadTask = nullptr, *taskState = nullptr, *detail = nullptr;
};

class CLOUD_API SpaceNet : public CloudNetBase {
public:
    // Leaves info as it is when the service has nothing to resume.
    qint64 getSyncUploadTaskInfo(const QSharedPointer<CloudFile>& task,
                                 QSharedPointer<CloudNetUploadInfo>& info) override;
    qint64 queryAsyncTask(const QString& taskId, AsyncTaskInfo&, QString baseAddress) override;
    // What the service tells about the space itself, each value as text; added to details.
    qint64 queryCloudDetail(const QString& spaceId, const QString& accountUserId,
                            QMap<QString, QString>& details) override;

protected:
    SpaceNet(const SpaceFacts& facts, const QString& account);

    // ---- what bodies begin with ----
    QJsonObject accountBlock();
    // The same with the space and a path in it, as far as they are given.
    QJsonObject bodyFor(const QString& spaceId, const QString& path = {});

    // ---- operations that differ only in their request, and in some also in their body ----
    // complete adds to the body what only this space wants, and the file, which it may add to as well.
    using Complete = std::function<void(QJsonObject& body, QJsonObject file)>;
    qint64 askUploadUrl(const Request&, const CloudNetUploadRequestParam&, const QString& spaceId, const HashProgress&,
                        const Complete& complete, CloudNetUploadResponse&);
    qint64 askDownloadUrl(const Request&, const QJsonObject& body, QString& url, QString& cdnUrl);
    // One page of a list: take gets each entry, total what the answer says of all.
    qint64 askPage(const Request&, const QJsonObject& body, const char* totalKey, int& total, const char* listKey,
                   const std::function<void(const QJsonObject& entry)>& take);
    void placeMember(CloudFileBase& member, const QString& spaceId) const;
    // To the address that the request names, else to this space's own.
    qint64 startBatchTask(const Request&, const opCloudContentReq&, const QJsonObject& body, QString& taskId);

    // What became of the ids that a request named; code is the request's own, refused what its answer listed.
    // Failed when none is done. Empty ids name nothing: they are neither done nor failed.
    static qint64 sortOut(qint64 code, QStringList ids, QStringList refused, QStringList& done, QStringList& failed);

private:
    const SpaceFacts* m_facts;  // a pointer, so that clients can be assigned
};

namespace spaces {

// Descriptions of the requests that these spaces answer in JSON.
Request jsonRequest(const char* name, const char* path);
Request uploadUrlRequest(const char* name, const char* path);  // three attempts, a second apart
Request batchTaskRequest(const char* name, const char* path);
// For queryCloudDetail; short headers, and the envelope that the space uses for it.
Request detailRequest(const char* name, const char* path);

// Why an entry failed: Failed when the reason tells nothing, Success when there is none.
qint64 readReason(const QString& reason);

// The entries of a batch task that failed, and why the first of them did.
struct TaskFailures {
    int count = 0;
    qint64 firstReason = 0;  // that tells something

    void add(const QString& reason);  // of one entry
    // What the task came to, from the result that the service gives for the whole.
    qint64 explain(qint64 result) const;
};

// The ids that aren't empty.
QJsonArray idList(const QStringList& ids);
void addIds(QJsonObject& body, const char* key, const QStringList& ids);  // no key for an empty list

// Adds what read makes of each entry. Ends with Failed at the first of which it makes nothing; those before it stay.
using ReadEntry = std::function<CloudFileBasePtr(const QJsonObject& entry)>;
qint64 readEntries(const QJsonValue& list, const ReadEntry& read, QVector<CloudFileBasePtr>& nodes);

// Reading. What is missing or of another kind is empty, 0 or an invalid time.
QDateTime time(const QJsonValue& fourteenDigits);
qint64 number(const QJsonValue& value);  // also one written as text
// Adds the texts of a list that aren't empty.
void addTexts(const QJsonValue& list, QStringList& texts);

}  // namespace spaces
