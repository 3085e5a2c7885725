#include "base/text/errorcodemanagement.h"

#include <QCoreApplication>
#include <QHash>
#include <QMutex>
#include <QMutexLocker>
#include <initializer_list>

#include "base/records/cloudfilebase.h"
#include "base/results.h"
#include "base/text/redact.h"

namespace {
struct Meaning {
    const char* text;  // null: the service's own reason, which the user gets as a number
    std::initializer_list<qint64> codes;
};

// What stays refused for as long as the name, the place, the file or the user's wish is what it is.
const Meaning lasting[] = {
    {QT_TRANSLATE_NOOP("CloudError", "The folders are nested too deeply."),
     {200000650, 1809011800, 1909011536, 4010316}},
    {QT_TRANSLATE_NOOP("CloudError", "The name contains words that aren't allowed."),
     {9470, 1809012000, 1909011520, 1909011504, 200002400}},
    {QT_TRANSLATE_NOOP("CloudError", "The name isn't valid."),
     {200000400, 1809010001, 1909011999, 4000002, 1909011529}},
    {QT_TRANSLATE_NOOP("CloudError", "The name of a folder above contains words that aren't allowed."), {202259470}},
    {QT_TRANSLATE_NOOP("CloudError", "The name of a folder above isn't valid."), {202250400}},
    {QT_TRANSLATE_NOOP("CloudError", "The name is too long."), {527, 200001400, 300000005}},
    {QT_TRANSLATE_NOOP("CloudError", "The file is larger than your membership allows."),
     {208000516, 4010319, 2080005150, 2080005151, 2080005152, 2080005153}},
    {QT_TRANSLATE_NOOP("CloudError", "The service has blocked this file."), {6001}},
    {QT_TRANSLATE_NOOP("CloudError", "The file no longer exists in the cloud."), {result::NotInCloud, 9438}},
    {nullptr, {1909011543, 1909011500, 1909011532, 1000001, 4000012, 9149, 1809011607, 1809010082, 519, 9406}},

    {QT_TRANSLATE_NOOP("CloudError", "The local path is too long."), {200003400, 200003401}},
    {QT_TRANSLATE_NOOP("CloudError", "The local file doesn't exist."), {result::FileMissing, 508, 9508}},
    {QT_TRANSLATE_NOOP("CloudError", "The local file can't be read."), {result::FileUnreadable}},
    {QT_TRANSLATE_NOOP("CloudError", "The local file has changed meanwhile."), {result::FileChanged}},
    {QT_TRANSLATE_NOOP("CloudError", "You have no permission for this folder or file."), {result::NoPermission}},
    {QT_TRANSLATE_NOOP("CloudError", "The file can't be written. Is the disk full?"),
     {result::NoRoomForFile, result::DiskWriteFailed}},

    {QT_TRANSLATE_NOOP("CloudError", "The transfer was stopped."), {result::StopRequested, 522}},
    {QT_TRANSLATE_NOOP("CloudError", "The transfer list is full."), {500, 502}},
    {QT_TRANSLATE_NOOP("CloudError", "These are too many files for one upload."), {507}},
    {QT_TRANSLATE_NOOP("CloudError", "Files can't be uploaded to this page."), {504}},
};

const char* const loginEnded = QT_TRANSLATE_NOOP("CloudError", "Your login is no longer valid. Please log in again.");

// A new login may arrive between two tries.
const Meaning tokenRefused[] = {
    {loginEnded,
     {100,       419,       1000,      1042,      4006,       4031,       999833,     999881,     1000002,
      1000003,   2010006,   2010013,   2010051,   4000005,    5050006,    11000005,   200000401,  200000413,
      200000415, 200000507, 200050443, 204020401, 1809010032, 1809010036, 1809111401, 1909011501, 1909011531}},
};

const Meaning passing[] = {
    {QT_TRANSLATE_NOOP("CloudError", "%1 files could not be uploaded."), {FilesNotUploaded}},
    {QT_TRANSLATE_NOOP("CloudError", "%1 files could not be downloaded."), {FilesNotDownloaded}},
    {QT_TRANSLATE_NOOP("CloudError", "The folder could not be downloaded."), {300000004}},
    {QT_TRANSLATE_NOOP("CloudError", "Only part of the folder was transferred."), {1809011902}},

    // The callers make a missing parent again and go on with the same task.
    {QT_TRANSLATE_NOOP("CloudError", "The target folder no longer exists in the cloud."),
     {4000010, 2010105, 202250401, 300000011}},
    {loginEnded, {result::LoginNeeded}},
    {QT_TRANSLATE_NOOP("CloudError", "The network connection failed."), {4, 5, 6, 7, 28, 52, 55, 56}},
    {QT_TRANSLATE_NOOP("CloudError", "The service's certificate isn't trusted."), {60}},
    {QT_TRANSLATE_NOOP("CloudError", "The transfer's address has expired."), {result::UrlExpired}},
    {QT_TRANSLATE_NOOP("CloudError", "The file has changed in the cloud meanwhile."), {606}},
    {QT_TRANSLATE_NOOP("CloudError", "The file was damaged on its way."), {617}},
    {QT_TRANSLATE_NOOP("CloudError", "The file is empty."), {9153}},
    {QT_TRANSLATE_NOOP("CloudError", "The mounted drive is switched off for this account."), {11020010}},

    {QT_TRANSLATE_NOOP("CloudError", "The local file is in use by another program."), {result::FileInUse}},
    {QT_TRANSLATE_NOOP("CloudError", "The local folder can't be created."), {300000009}},
    {QT_TRANSLATE_NOOP("CloudError", "The finished file can't be moved to its folder."), {result::MoveFailed}},
};

using MeaningByCode = QHash<qint64, const Meaning*>;

template <std::size_t Size>
MeaningByCode byCode(const Meaning (&meanings)[Size]) {
    MeaningByCode table;
    for (const Meaning& meaning : meanings)
        for (const qint64 code : meaning.codes) table.insert(code, &meaning);
    return table;
}

const MeaningByCode& lastingByCode() {
    static const MeaningByCode table = byCode(lasting);
    return table;
}
const MeaningByCode& passingByCode() {
    static const MeaningByCode table = byCode(passing);
    return table;
}

const MeaningByCode& tokenRefusedByCode() {
    static const MeaningByCode table = byCode(tokenRefused);
    return table;
}

const Meaning* meaningOf(qint64 code) {
    for (const MeaningByCode* table : {&lastingByCode(), &passingByCode(), &tokenRefusedByCode()})
        if (const Meaning* meaning = table->value(code)) return meaning;
    return nullptr;
}

const char* generalText(ErrOpType kind, bool isFolder) {
    switch (kind) {
        case ErrOpUpload:
            return isFolder ? QT_TRANSLATE_NOOP("CloudError", "The folder could not be uploaded (error %1).")
                            : QT_TRANSLATE_NOOP("CloudError", "The file could not be uploaded (error %1).");
        case ErrOpDownload:
            return isFolder ? QT_TRANSLATE_NOOP("CloudError", "The folder could not be downloaded (error %1).")
                            : QT_TRANSLATE_NOOP("CloudError", "The file could not be downloaded (error %1).");
        case ErrOpNone: break;
    }
    return QT_TRANSLATE_NOOP("CloudError", "The operation failed (error %1).");
}
}  // namespace

namespace {
struct ServiceReasons {
    QMutex mutex;
    QHash<qint64, QString> byCode;
};
ServiceReasons& serviceReasons() {
    static auto* reasons = new ServiceReasons;
    return *reasons;
}
QString serviceReason(qint64 code) {
    QMutexLocker lock(&serviceReasons().mutex);
    return serviceReasons().byCode.value(code);
}
}  // namespace

void rememberServiceReason(qint64 code, const QString& reason) {
    constexpr int LongestReason = 300, MostReasons = 200;
    const QString words = bodyForLog(reason.simplified()).left(LongestReason);
    if (code == result::Success || words.isEmpty()) return;
    QMutexLocker lock(&serviceReasons().mutex);
    QHash<qint64, QString>& reasons = serviceReasons().byCode;
    if (reasons.size() >= MostReasons && !reasons.contains(code)) reasons.clear();
    reasons[code] = words;
}

bool ErrorCodeManagement::isNoRetryErrorCode(qint64 code) { return lastingByCode().contains(code); }

bool ErrorCodeManagement::isInvalidLoginCode(qint64 code) { return tokenRefusedByCode().contains(code); }

QString CloudErrorDescription(qint64 code, ErrOpType kind, int nodeType) {
    if (code == 0) return {};
    // A download misses the file itself, not the folder that it goes to.
    const bool isSourceGone = kind == ErrOpDownload && (code == 4000010 || code == 2010105);
    const Meaning* meaning = meaningOf(isSourceGone ? qint64(result::NotInCloud) : code);
    if (meaning && meaning->text) return QCoreApplication::translate("CloudError", meaning->text);
    const QString text = QCoreApplication::translate("CloudError", generalText(kind, nodeType == NodeFolder)).arg(code);
    const QString reason = serviceReason(code);
    return reason.isEmpty() ? text : text + ' ' + reason;
}

qint64 errorCodeInText(const QString& answer, bool isCatalog) {
    if (answer.contains("The size of the content is over the maximum")) return 208000516;
    if (answer.contains("content is sensitive words")) return isCatalog ? 200002400 : 9470;
    if (answer.contains("its length exceeds the maximum 255")) return 200001400;
    return 0;
}

qint64 getErrCode(const QString& reason) {
    if (reason.isEmpty()) return 0;
    if (const qint64 number = reason.trimmed().toLongLong()) return number;
    const qint64 known = errorCodeInText(reason, false);
    return known ? known : qint64(result::Failed);
}
