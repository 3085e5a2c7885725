#pragma once
// Readers of classic answers whose envelope has been found good. Pure functions of the answer.
// Those that a client of one's own may want stand in CloudNetBase.
#include <QDomElement>
#include <QStringList>
#include <QVector>

#include "base/records/cloudfile.h"
#include "net/classic/records.h"
#include "net/request.h"

namespace classic {

// How a batch task is doing: its own result, and a reason for each of its items, empty for those that went
// well. False when the answer tells of no task.
bool readBatchTask(const QDomElement& answer, AsyncTaskInfo& info, qint64& result, QStringList& reasons);
QVector<CloudFile> readVersions(const QDomElement& answer);

// The code that a message in a refusal stands for, when it is a known one.
qint64 translateRefusal(const Reply& reply, qint64 code);

// A request for an upload's address: another try, unless the service will say the same again.
Request& retryUploadAddress(Request& type);

// "Too many tasks" has the number of a refused login, which it isn't.
qint64 translateTaskLimit(const Reply& reply, qint64 code);

// Addresses stand at any depth of the answer; absent ones stay as they were.
void readDownloadUrl(const QString& answer, QString& url, QString& cdnUrl);

}  // namespace classic
