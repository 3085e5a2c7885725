#pragma once
// Functions that read answers of the classic API. Further ones are members of CloudNetBase, so that clients which a
// host derives from it can use them.
#include <QDomElement>
#include <QStringList>
#include <QVector>

#include "base/records/cloudfile.h"
#include "net/classic/records.h"
#include "net/request.h"

namespace classic {

// Reads the state of a job that the service does in the background. `result` is that of the whole job. `reasons` has a
// text for each item: why it failed, or an empty text if it succeeded. Returns false if the answer describes no job.
bool readBatchTask(const QDomElement& answer, AsyncTaskInfo& info, qint64& result, QStringList& reasons);
QVector<CloudFile> readVersions(const QDomElement& answer);

// Returns the error code that belongs to the message of a refusal. If the message is unknown, returns the given code.
qint64 translateRefusal(const cloudcore::Reply& reply, qint64 code);

// Gives a request for an upload's address three tries. They end early if the service would only refuse again.
cloudcore::Request& retryUploadAddress(cloudcore::Request& type);

// The service reports "too many tasks" with the code of an invalid login. This function replaces it by another code.
qint64 translateTaskLimit(const cloudcore::Reply& reply, qint64 code);

// Reads the addresses of a download, at any depth of the answer. If one is missing, its variable stays as it was.
void readDownloadUrl(const QString& answer, QString& url, QString& cdnUrl);

}  // namespace classic
