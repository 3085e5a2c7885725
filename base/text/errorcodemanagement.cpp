#include "base/text/errorcodemanagement.h"

#include <QCoreApplication>
#include <QHash>
#include <initializer_list>

#include "base/async/guarded.h"
#include "base/records/cloudfilebase.h"
#include "base/results.h"
#include "base/text/redact.h"
#include "platform/lasting.h"

namespace {
using namespace result;

// What an error makes impossible. Each value includes the ones above it. When a failed task is started again, it loses
// its error.
enum Ends {
    Nothing,  // the next try may succeed, for example if another program had locked the file
    Tries,    // another try fails, too, until something changes, such as the file or its name
    Upload,   // on the disk, a waiting file with this error fails without being uploaded
    Task,     // an upload's folder with this error isn't created; on the mounted drive, no login starts a task with it
    Below,    // nothing is uploaded into a folder with this error
};

enum class Kind {
    Other,
    TooDeep,
    ForbiddenWords,
    InvalidName,
    TooLarge,
    Unknown,          // the service doesn't know the folder, file or upload that the request named
    ForgottenUpload,  // after a request to continue an upload: the service no longer knows it
    LoginEnded,       // the login has ended; the library may be able to log in again by itself
    LoginMissing,     // the user has to log in or open the safe box
    Unreachable,      // no connection, no answer, or too many files open in this process
    OfMachine,        // comes from this library, although its number looks like one of the service
};

struct Meaning {
    const char* text;  // for the user; null: they see a general text with the code, and maybe a message of the service
    Ends ends;
    Kind kind;
    std::initializer_list<qint64> codes;
};

const char* const textOfTooLarge = QT_TRANSLATE_NOOP("CloudError", "The file is larger than your membership allows.");
const char* const textOfForbidden = QT_TRANSLATE_NOOP("CloudError", "The name contains words that aren't allowed.");
const char* const textOfTaken = QT_TRANSLATE_NOOP("CloudError", "This name is taken.");
const char* const textOfGoneFile = QT_TRANSLATE_NOOP("CloudError", "The file no longer exists in the cloud.");
const char* const textOfGoneTarget =
    QT_TRANSLATE_NOOP("CloudError", "The target folder no longer exists in the cloud.");
const char* const textOfLogin = QT_TRANSLATE_NOOP("CloudError", "Your login is no longer valid. Please log in again.");

// After a code that isn't in this table, the library may try again.
const Meaning meanings[] = {
    {QT_TRANSLATE_NOOP("CloudError", "The folders are nested too deeply."),
     Below,
     Kind::TooDeep,
     {TooDeep, 1809011800, TooDeepInSpace, NothingToDownload}},
    {textOfForbidden, Below, Kind::ForbiddenWords, {9470, 1809012000, 1909011520, 1909011504}},
    {QT_TRANSLATE_NOOP("CloudError", "The name isn't valid."),
     Below,
     Kind::InvalidName,
     {NameInvalid, 1809010001, 1909011999, ParameterRefused, 1909011529}},
    {nullptr, Below, Kind::Other, {SpaceIsGone}},
    {textOfTaken, Below, Kind::Other, {NameTakenInGroup}},
    {QT_TRANSLATE_NOOP("CloudError", "The name of a folder above contains words that aren't allowed."),
     Task,
     Kind::Other,
     {ParentNameForbidden}},
    {QT_TRANSLATE_NOOP("CloudError", "The name of a folder above isn't valid."),
     Task,
     Kind::Other,
     {ParentNameInvalid}},
    // If an upload fails with this code, its target folder is gone. If only the file to replace is gone, the upload
    // doesn't fail, but creates a new file.
    {textOfGoneTarget, Upload, Kind::Unknown, {UnknownFile}},
    {nullptr, Upload, Kind::Other, {1000001}},

    {textOfForbidden, Tries, Kind::Other, {FolderNameForbidden}},
    {QT_TRANSLATE_NOOP("CloudError", "The name is too long."),
     Tries,
     Kind::Other,
     {NameTooLong, FileNameTooLong, FolderNameTooLong}},
    {textOfTooLarge, Tries, Kind::TooLarge, {FileTooLarge, 4010319}},
    {textOfTooLarge,
     Tries,
     Kind::Other,
     {TooLargeForLowestVip, TooLargeForLowestVip + 1, TooLargeForLowestVip + 2, TooLargeForHighestVip}},
    {QT_TRANSLATE_NOOP("CloudError", "The service has blocked this file."), Tries, Kind::Other, {6001}},
    {textOfGoneFile, Tries, Kind::ForgottenUpload, {NotInCloud}},
    {textOfGoneFile, Tries, Kind::Other, {9438}},
    {QT_TRANSLATE_NOOP("CloudError", "It no longer exists in the cloud."), Tries, Kind::Other, {UnknownToClassic}},
    {nullptr, Tries, Kind::Other, {1909011532, 4000012, 1809011607, 1809010082, 519, 9406}},

    {QT_TRANSLATE_NOOP("CloudError", "The local path is too long."),
     Tries,
     Kind::Other,
     {LocalPathTooLong, UploadPathTooLong}},
    {QT_TRANSLATE_NOOP("CloudError", "The local file doesn't exist."),
     Tries,
     Kind::Other,
     {FileMissing, 508, LocalFileMissing}},
    {QT_TRANSLATE_NOOP("CloudError", "The local folder or file can't be read. Has it gone, or is its disk damaged?"),
     Tries,
     Kind::Other,
     {FileUnreadable}},
    {QT_TRANSLATE_NOOP("CloudError", "The local file has changed meanwhile."), Tries, Kind::Other, {FileChanged}},
    {QT_TRANSLATE_NOOP("CloudError", "It isn't there, or you have no permission for it."),
     Tries,
     Kind::OfMachine,
     {NoPermission}},
    // Also if the library's own data can't be written, such as the list of transfers.
    {QT_TRANSLATE_NOOP("CloudError",
                       "A local disk can't be written to. Is it full, or this program's data folder write-protected?"),
     Tries,
     Kind::Other,
     {DiskWriteFailed}},
    {QT_TRANSLATE_NOOP("CloudError",
                       "The file can't be made there. Is it too large for this disk, or the folder closed to you?"),
     Tries,
     Kind::Other,
     {NoRoomForFile}},
    {QT_TRANSLATE_NOOP("CloudError", "The transfer was stopped."), Tries, Kind::Other, {StopRequested, UploadStopped}},
    {QT_TRANSLATE_NOOP("CloudError", "The transfer list is full."), Tries, Kind::Other, {ListFull, TooManyTasks}},
    {QT_TRANSLATE_NOOP("CloudError", "These are too many files for one upload."), Tries, Kind::Other, {TooManyFiles}},
    {QT_TRANSLATE_NOOP("CloudError", "Files can't be uploaded to this page."), Tries, Kind::Other, {NotUploadableHere}},

    {textOfLogin, Nothing, Kind::LoginEnded, {100,        419,        1000,      1042,      LoginEnded, 4031,
                                              999833,     999881,     1000002,   1000003,   2010006,    2010013,
                                              2010051,    4000005,    5050006,   11000005,  200000401,  200000413,
                                              200000415,  200000507,  200050443, 204020401, 1809010032, 1809010036,
                                              1809111401, 1909011501, 1909011531}},
    {textOfLogin, Nothing, Kind::LoginMissing, {LoginNeeded, 1010001, 1010002}},
    {QT_TRANSLATE_NOOP("CloudError", "The safe box is closed. Please open it with its password."),
     Nothing,
     Kind::LoginMissing,
     {SafeBoxClosed, 200000414}},
    // ParentMissing isn't final: an upload can create its parent folder again and go on.
    {textOfGoneTarget, Nothing, Kind::Unknown, {ParentMissing}},
    {textOfGoneTarget, Nothing, Kind::Other, {ParentNotRepaired}},
    {textOfGoneTarget, Nothing, Kind::OfMachine, {StaleParent}},
    {nullptr, Nothing, Kind::ForgottenUpload, {BadRequest}},
    {QT_TRANSLATE_NOOP("CloudError", "%1 files could not be uploaded."), Nothing, Kind::OfMachine, {FilesFailedUp}},
    {QT_TRANSLATE_NOOP("CloudError", "%1 files could not be downloaded."), Nothing, Kind::OfMachine, {FilesFailedDown}},
    {QT_TRANSLATE_NOOP("CloudError", "The folder could not be downloaded."),
     Nothing,
     Kind::OfMachine,
     {FolderNotDownloaded}},
    {QT_TRANSLATE_NOOP("CloudError", "Only part of the folder was transferred."), Nothing, Kind::Other, {OnlyPartDone}},
    {QT_TRANSLATE_NOOP("CloudError", "The network connection failed."),
     Nothing,
     Kind::Unreachable,
     {5, 6, 7, 28, 35, 52, 55, 56}},
    {QT_TRANSLATE_NOOP("CloudError", "This program has too many files open. Please try again later."),
     Nothing,
     Kind::Unreachable,
     {NoFreeFile}},
    {QT_TRANSLATE_NOOP("CloudError", "The service's certificate isn't trusted."), Nothing, Kind::Other, {60}},
    {QT_TRANSLATE_NOOP("CloudError", "The transfer's address has expired."), Nothing, Kind::Other, {UrlExpired}},
    {QT_TRANSLATE_NOOP("CloudError", "The file has changed in the cloud meanwhile."), Nothing, Kind::Other, {606}},
    {QT_TRANSLATE_NOOP("CloudError", "The file was damaged on its way."), Nothing, Kind::Other, {617}},
    {QT_TRANSLATE_NOOP("CloudError", "The file is empty."), Nothing, Kind::Other, {FileEmpty}},
    {textOfTaken, Nothing, Kind::Other, {200000409}},
    {QT_TRANSLATE_NOOP("CloudError", "The mounted drive is switched off for this account."),
     Nothing,
     Kind::Other,
     {DriveSwitchedOff}},
    {QT_TRANSLATE_NOOP("CloudError", "The local file is in use by another program."),
     Nothing,
     Kind::Other,
     {FileInUse}},
    {QT_TRANSLATE_NOOP("CloudError", "The local folder can't be created, or its disk isn't mounted."),
     Nothing,
     Kind::OfMachine,
     {LocalParentMissing}},
    {QT_TRANSLATE_NOOP("CloudError", "The finished file can't be moved to its folder."),
     Nothing,
     Kind::Other,
     {MoveFailed}},
};

const Meaning* meaningOf(qint64 code) {
    // Never destroyed: if a host calls exit() during transfers, the transfers' threads still look up codes.
    static const auto* const byCode = [] {
        auto* const table = new QHash<qint64, const Meaning*>;
        for (const Meaning& meaning : meanings)
            for (const qint64 each : meaning.codes) table->insert(each, &meaning);
        return table;
    }();
    return byCode->value(code);
}

bool doesEnd(qint64 code, Ends what) {
    const Meaning* const meaning = meaningOf(code);
    return meaning && meaning->ends >= what;
}

bool isOfKind(qint64 code, Kind kind) {
    const Meaning* const meaning = meaningOf(code);
    return meaning && meaning->kind == kind;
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

Guarded<QHash<qint64, QString>>& serviceReasons() { return lasting<serviceReasons>(); }
}  // namespace

void rememberServiceReason(qint64 code, const QString& reason) {
    constexpr int LongestReason = 300, MostReasons = 200;
    const QString words = bodyForLog(reason.simplified()).left(LongestReason);
    if (code == Success || words.isEmpty()) return;
    const auto reasons = serviceReasons().hold();
    if (reasons->size() >= MostReasons && !reasons->contains(code)) reasons->clear();
    reasons->insert(code, words);
}

bool ErrorCodeManagement::isNoRetryErrorCode(qint64 code) { return doesEnd(code, Tries); }
bool ErrorCodeManagement::isInvalidLoginCode(qint64 code) { return isOfKind(code, Kind::LoginEnded); }

namespace result {

bool isUnknown(qint64 code) { return isOfKind(code, Kind::Unknown); }
bool isLasting(qint64 code) { return isUnknown(code) || doesEnd(code, Tries); }
bool isForgottenUpload(qint64 code) { return isUnknown(code) || isOfKind(code, Kind::ForgottenUpload); }

bool isOfLogin(qint64 code) { return isOfKind(code, Kind::LoginEnded) || isOfKind(code, Kind::LoginMissing); }

bool isUnreachable(qint64 code) { return isOfKind(code, Kind::Unreachable); }

bool isOfService(qint64 code) {
    constexpr qint64 SmallestOfService = 1000000;
    return code >= SmallestOfService && !isOfKind(code, Kind::OfMachine) && !isOfLogin(code);
}

bool isFinalUploadError(qint64 code) { return doesEnd(code, Upload); }
bool isFinalOwnError(qint64 code) { return doesEnd(code, Task); }
bool isFinalParentError(qint64 code) { return doesEnd(code, Below); }

bool isTooDeep(qint64 code) { return isOfKind(code, Kind::TooDeep); }
bool isForbiddenName(qint64 code) { return isOfKind(code, Kind::ForbiddenWords); }
bool isInvalidName(qint64 code) { return isOfKind(code, Kind::InvalidName); }

qint64 ofFileBelow(qint64 code) {
    if (isForbiddenName(code)) return ParentNameForbidden;
    if (isInvalidName(code)) return ParentNameInvalid;
    return isTooDeep(code) ? TooDeep : code;
}

bool isOverSizeCode(qint64 code) { return isOfKind(code, Kind::TooLarge); }
bool hasOverSizeCode(int vipLevel) { return vipLevel >= 0 && vipLevel <= 3; }
qint64 overSizeCode(int vipLevel) { return TooLargeForLowestVip + (hasOverSizeCode(vipLevel) ? vipLevel : 0); }

}  // namespace result

QString CloudErrorDescription(qint64 code, ErrOpType kind, int nodeType) {
    if (code == 0) return {};
    // With these codes, the service says that it doesn't know a file or folder. Their texts are for uploads, where the
    // target folder is missing. In a download, the requested file or folder itself is missing.
    const bool isSourceGone = kind == ErrOpDownload && result::isUnknown(code);
    const Meaning* const meaning = meaningOf(isSourceGone ? NotInCloud : code);
    if (meaning && meaning->text) return QCoreApplication::translate("CloudError", meaning->text);
    const QString text = QCoreApplication::translate("CloudError", generalText(kind, nodeType == NodeFolder)).arg(code);
    const QString reason = serviceReasons()->value(code);
    return reason.isEmpty() ? text : text + ' ' + reason;
}

qint64 errorCodeInText(const QString& answer, bool isCatalog) {
    if (answer.contains("The size of the content is over the maximum")) return FileTooLarge;
    if (answer.contains("content is sensitive words")) return isCatalog ? FolderNameForbidden : 9470;
    if (answer.contains("its length exceeds the maximum 255")) return FileNameTooLong;
    return 0;
}

qint64 getErrCode(const QString& reason) {
    if (reason.isEmpty()) return 0;
    if (const qint64 number = reason.trimmed().toLongLong()) return number;
    const qint64 known = errorCodeInText(reason, false);
    return known ? known : Failed;
}
