#include "net/classic/answers.h"

#include <QXmlStreamReader>

#include "base/text/convert.h"
#include "base/text/errorcodemanagement.h"
#include "elements.h"
#include "net/classic/cloudnetbase.h"

namespace classic {

bool readBatchTask(const QDomElement& answer, AsyncTaskInfo& info, qint64& result, QStringList& reasons) {
    const QDomNodeList tasks = answer.elementsByTagName("batchOprTask"), items = answer.elementsByTagName("idRspInfo");
    for (int i = 0; i < items.size(); ++i) reasons += items.at(i).toElement().lastChildElement("reason").text();
    if (tasks.isEmpty()) return false;
    info = {};
    info.contentNum = items.size();  // used if the task has no "contentNum"
    for (int i = 0; i < tasks.size(); ++i) {
        const QDomElement task = tasks.at(i).toElement();
        readChildren(task, {{"taskStatus", numberInto(info.taskStatus, 0)},
                            {"taskResultCode", numberInto(info.taskResultCode, 0)},
                            {"progress", numberInto(info.progress, 0)},
                            {"contentNum", numberInto(info.contentNum, 0)},
                            {"taskType", numberInto(info.taskType, 0)}});
        const QString code = task.firstChildElement("resultCode").text();
        result = code.isEmpty() ? net::Success : net::resultOfNumber(code);
    }
    return true;
}

QVector<CloudFile> readVersions(const QDomElement& answer) {
    QVector<CloudFile> versions;
    const QDomNodeList entries = answer.firstChildElement("fileVerInfoList").elementsByTagName("contentInfo");
    for (int i = 0; i < entries.size(); ++i) {
        CloudFile file;
        readChildren(entries.at(i).toElement(),
                     {{"contentID", [&](const QString& text) { file.setsid(text); }},
                      {"fileVersion", [&](const QString& text) { file.setversion(text); }},
                      {"contentName", [&](const QString& text) { file.setname(text); }},
                      {"updateTime", [&](const QString& text) { file.setupdateTime(fromCompactString(text)); }},
                      {"contentSize", numberInto(file.size, 0)},
                      {"digest", [&](const QString& text) { file.setMD5(text); }},
                      {"path", [&](const QString& text) { file.setserverFilePath(text); }}});
        versions += file;
    }
    return versions;
}

qint64 translateRefusal(const Reply& reply, qint64 code) {
    CloudNetBase::translateErrCode(reply.text, code, false);
    return code;
}

Request& retryUploadAddress(Request& type) {
    return type.attempts(3, 1000).giveUpOn(ErrorCodeManagement::isNoRetryErrorCode);
}

qint64 translateTaskLimit(const Reply&, qint64 code) {
    return code == result::TooManyBatchTasks ? result::BatchTasksFull : code;
}

void readDownloadUrl(const QString& answer, QString& url, QString& cdnUrl) {
    constexpr auto WholeText = QXmlStreamReader::IncludeChildElements;
    QXmlStreamReader reader(answer);
    while (!reader.atEnd()) {
        if (reader.readNext() != QXmlStreamReader::StartElement) continue;
        const auto name = reader.name();
        if (name == QLatin1String("String") || name == QLatin1String("downloadURL")) {
            url = reader.readElementText(WholeText);
        } else if (name == QLatin1String("key") && reader.readElementText(WholeText) == "cdnDownloadUrl" &&
                   reader.readNextStartElement()) {
            cdnUrl = reader.readElementText(WholeText);  // the element after <key>, whatever its name
        }
    }
}

}  // namespace classic
