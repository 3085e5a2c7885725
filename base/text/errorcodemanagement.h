#pragma once
// Tells what a result code means: the text for the user, whether another try can help, and what happens to the task.
// All of this comes from one table in errorcodemanagement.cpp. Any thread may call these functions.
#include <QString>

#include "base/api.h"
#include "base/results.h"

// What has failed. The text for a code can differ between uploads and downloads.
enum ErrOpType { ErrOpNone = 0, ErrOpUpload = 1, ErrOpDownload = 2 };

class CLOUD_API ErrorCodeManagement {
public:
    // True if another try fails, too, until something changes, such as the file, its folder or the account.
    static bool isNoRetryErrorCode(qint64 code);
    // True if the service no longer accepts the login token.
    static bool isInvalidLoginCode(qint64 code);
};

namespace result {

// True if the service doesn't know the folder, file or upload that the request named.
bool isUnknown(qint64 code);
// True if the same request would fail again. These are the codes of isNoRetryErrorCode() and those of isUnknown().
// After a code of isUnknown(), another request may still help, such as one that creates the missing folder.
bool isLasting(qint64 code);
// True if the service no longer knows an upload. Only for codes that answer a request about that upload.
bool isForgottenUpload(qint64 code);
// True if the service has refused the request for another reason than the login. This is judged by the number: nearly
// all codes from 1000000 on count. So smaller codes of the service give false, and some codes of this library, such as
// LocalPathTooLong, give true.
bool isOfService(qint64 code);

// True if the login has ended or the safe box is closed. Tasks that have failed with such a code go on after the next
// login.
CLOUD_API bool isOfLogin(qint64 code);

// True if there was no connection or no answer, or if this process has too many files open. The same request may
// succeed later.
CLOUD_API bool isUnreachable(qint64 code);

// Which errors are final, so that another try can't help, depends on the task:
bool isFinalUploadError(qint64 code);  // for a file that is uploaded to the disk
bool isFinalOwnError(qint64 code);     // for an uploaded folder, and for all tasks of the mounted drive
bool isFinalParentError(qint64 code);  // for a file that is uploaded into a folder with this error

bool isTooDeep(qint64 code);
CLOUD_API bool isForbiddenName(qint64 code);
CLOUD_API bool isInvalidName(qint64 code);
// Returns the error that a file on the mounted drive gets if its folder has failed with this code.
qint64 ofFileBelow(qint64 code);

// isOverSizeCode() returns true for the service's two codes for a file above the account's size limit. The library has
// a code of its own for each VIP level from 0 to 3, which overSizeCode() returns. For other levels, hasOverSizeCode()
// returns false, and overSizeCode() the code of level 0.
bool isOverSizeCode(qint64 code);
bool hasOverSizeCode(int vipLevel);
qint64 overSizeCode(int vipLevel);

}  // namespace result

// Returns the error text for the user, empty for code 0. nodeType is NodeFile or NodeFolder. The texts of FilesFailedUp
// and FilesFailedDown contain "%1", which the caller replaces by the number of files.
CLOUD_API QString CloudErrorDescription(qint64 code, ErrOpType kind, int nodeType);
// Keeps the message that the service sent with this code. If the library has no text of its own for the code,
// CloudErrorDescription() shows this message to the user.
CLOUD_API void rememberServiceReason(qint64 code, const QString& reason);

// Returns the code for an error text of the service: 0 if it is empty, the number itself if it is a number other than
// 0, the code of a message that the library knows, or else 1.
CLOUD_API qint64 getErrCode(const QString& reason);

// If the answer contains a message that the library knows, returns the code of this message, else 0. isCatalog: the
// request was about a folder.
CLOUD_API qint64 errorCodeInText(const QString& answer, bool isCatalog);
