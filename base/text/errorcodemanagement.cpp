#include "base/text/errorcodemanagement.h"

#include <QCoreApplication>
#include <QHash>
#include <initializer_list>

#include "base/records/cloudfilebase.h"

namespace {
enum class Again { MayHelp, IsUseless };

struct Meaning {
    Again again;
    const char* text;  // null: the service's own reason, which the user gets as a number
    std::initializer_list<qint64> codes;
};

const Meaning meanings[] = {
    // What stays refused for as long as the name, the place or the file is what it is.
    {Again::IsUseless, QT_TRANSLATE_NOOP("CloudError", "The folders are nested too deeply."),
     {200000650, 1809011800, 1909011536, 4010316}},
    {Again::IsUseless, QT_TRANSLATE_NOOP("CloudError", "The name contains words that aren't allowed."),
     {9470, 1809012000, 1909011520, 1909011504, 200002400}},
    {Again::IsUseless, QT_TRANSLATE_NOOP("CloudError", "The name isn't valid."),
     {200000400, 1809010001, 1909011999, 4000002, 1909011529}},
    {Again::IsUseless, QT_TRANSLATE_NOOP("CloudError", "The name of a folder above contains words that aren't allowed."),
     {202259470}},
    {Again::IsUseless, QT_TRANSLATE_NOOP("CloudError", "The name of a folder above isn't valid."), {202250400}},
    {Again::IsUseless, QT_TRANSLATE_NOOP("CloudError", "The name is too long."), {527, 200001400, 300000005}},
    {Again::IsUseless, QT_TRANSLATE_NOOP("CloudError", "The local path is too long."), {200003400, 200003401}},
    {Again::IsUseless, QT_TRANSLATE_NOOP("CloudError", "The file is larger than your membership allows."),
     {208000516, 4010319, 2080005150, 2080005151, 2080005152, 2080005153}},
    {Again::IsUseless, QT_TRANSLATE_NOOP("CloudError", "The service has blocked this file."), {6001}},
    {Again::IsUseless, QT_TRANSLATE_NOOP("CloudError", "The file no longer exists in the cloud."), {531, 9438}},
    {Again::IsUseless, nullptr,
     {1909011543, 1909011500, 1909011532, 1000001, 4000012, 9149, 1809011607, 1809010082, 519, 9406}},

    // This machine.
    {Again::IsUseless, QT_TRANSLATE_NOOP("CloudError", "The local file doesn't exist."), {503, 508}},
    {Again::IsUseless, QT_TRANSLATE_NOOP("CloudError", "The local file can't be read."), {511}},
    {Again::IsUseless, QT_TRANSLATE_NOOP("CloudError", "The local file has changed meanwhile."), {509}},
    {Again::IsUseless, QT_TRANSLATE_NOOP("CloudError", "You have no permission for this folder or file."), {300000008}},
    {Again::IsUseless, QT_TRANSLATE_NOOP("CloudError", "The file can't be written. Is the disk full?"), {9512, 9513}},
    {Again::MayHelp, QT_TRANSLATE_NOOP("CloudError", "The local file is in use by another program."), {30}},
    {Again::MayHelp, QT_TRANSLATE_NOOP("CloudError", "The local folder can't be created."), {300000009}},
    {Again::MayHelp, QT_TRANSLATE_NOOP("CloudError", "The finished file can't be moved to its folder."), {514}},

    // The user's own doing.
    {Again::IsUseless, QT_TRANSLATE_NOOP("CloudError", "The transfer was stopped."), {506, 522}},
    {Again::IsUseless, QT_TRANSLATE_NOOP("CloudError", "The transfer list is full."), {500, 502}},
    {Again::IsUseless, QT_TRANSLATE_NOOP("CloudError", "These are too many files for one upload."), {507}},
    {Again::IsUseless, QT_TRANSLATE_NOOP("CloudError", "Files can't be uploaded to this page."), {504}},

    // Folder tasks.
    {Again::MayHelp, QT_TRANSLATE_NOOP("CloudError", "%1 files could not be uploaded."), {FilesNotUploaded}},
    {Again::MayHelp, QT_TRANSLATE_NOOP("CloudError", "%1 files could not be downloaded."), {FilesNotDownloaded}},
    {Again::MayHelp, QT_TRANSLATE_NOOP("CloudError", "The folder could not be downloaded."), {300000004}},
    {Again::MayHelp, QT_TRANSLATE_NOOP("CloudError", "Only part of the folder was downloaded."), {1809011902}},
    // A missing parent is made again by the callers, who then go on with the same task.
    {Again::MayHelp, QT_TRANSLATE_NOOP("CloudError", "The target folder no longer exists in the cloud."),
     {4000010, 2010105, 202250401, 300000011}},

    // The way to the service. A new login may arrive between two tries.
    {Again::MayHelp, QT_TRANSLATE_NOOP("CloudError", "Your login is no longer valid. Please log in again."),
     {516,       4006,      1042,       200000413,  200000415,  204020401,  1909011501, 1809010032, 1809010036, 200050443,
      1809111401, 1909011531, 200000401, 200000507,  5050006,    4000005,    11000005,   1000003,    2010013,    2010006,
      2010051,   4031,      419,        100,        1000,       999833,     999881,     1000002}},
    {Again::MayHelp, QT_TRANSLATE_NOOP("CloudError", "The network connection failed."), {4, 5, 6, 7, 28, 52, 55, 56}},
    {Again::MayHelp, QT_TRANSLATE_NOOP("CloudError", "The service's certificate isn't trusted."), {60}},
    {Again::MayHelp, QT_TRANSLATE_NOOP("CloudError", "The transfer's address has expired."), {521}},
    {Again::MayHelp, QT_TRANSLATE_NOOP("CloudError", "The file is empty."), {9153}},
    {Again::MayHelp, QT_TRANSLATE_NOOP("CloudError", "The mounted drive is switched off for this account."), {11020010}},
};

const Meaning* meaningOf(qint64 code) {
    static const auto byCode = [] {
        QHash<qint64, const Meaning*> table;
        for (const Meaning& meaning : meanings)
            for (const qint64 known : meaning.codes) table.insert(known, &meaning);
        return table;
    }();
    return byCode.value(code, nullptr);
}

const char* generalText(ErrOpType kind, bool isFolder) {
    switch (kind) {
        case ErrOpUpload:
            return isFolder ? QT_TRANSLATE_NOOP("CloudError", "The folder could not be uploaded (error %1).")
                            : QT_TRANSLATE_NOOP("CloudError", "The file could not be uploaded (error %1).");
        case ErrOpDownload:
            return isFolder ? QT_TRANSLATE_NOOP("CloudError", "The folder could not be downloaded (error %1).")
                            : QT_TRANSLATE_NOOP("CloudError", "The file could not be downloaded (error %1).");
        case ErrOpNone:
            break;
    }
    return QT_TRANSLATE_NOOP("CloudError", "The operation failed (error %1).");
}
}  // namespace

bool ErrorCodeManagement::isNoRetryErrorCode(qint64 code) {
    const Meaning* meaning = meaningOf(code);
    return meaning && meaning->again == Again::IsUseless;
}

QString CloudErrorDescription(qint64 code, ErrOpType kind, int nodeType) {
    if (code == 0) return {};
    const Meaning* meaning = meaningOf(code);
    if (meaning && meaning->text) return QCoreApplication::translate("CloudError", meaning->text);
    return QCoreApplication::translate("CloudError", generalText(kind, nodeType == NodeFolder)).arg(code);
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
    return known ? known : 1;
}
