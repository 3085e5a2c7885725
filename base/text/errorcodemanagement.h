#pragma once
// What the result codes of the service and of transfers mean: to the user, to whoever may try again, and for a task that has
// failed. One table has all of it (errorcodemanagement.cpp). Any thread may call these.
#include <QString>

#include "base/api.h"
#include "base/results.h"

// Which list an error is told in: the same code reads differently for uploads and downloads.
enum ErrOpType { ErrOpNone = 0, ErrOpUpload = 1, ErrOpDownload = 2 };

class CLOUD_API ErrorCodeManagement {
public:
    // Another try can't help until the file, its folder or the account has changed.
    static bool isNoRetryErrorCode(qint64 code);
    // The service no longer takes the login token.
    static bool isInvalidLoginCode(qint64 code);
};

namespace result {

// The service doesn't know the folder, the file or the upload that it was asked about.
bool isUnknown(qint64 code);
// Whoever sends the same request again hears the same. For the task there may be a way on: what is unknown can be made anew.
bool isLasting(qint64 code);
// Where an upload was to go on: there is nothing to go on with.
bool isForgottenUpload(qint64 code);
// Whether the service has answered what it was asked. False: what the network, this machine or an ended login has to say.
bool isOfService(qint64 code);

// For want of a login: whatever has failed with it goes on after the next one.
CLOUD_API bool isOfLogin(qint64 code);

// No answer, or no connection: asked again later, it may go well.
CLOUD_API bool isUnreachable(qint64 code);

// What a task has failed with says whether it is tried again by itself.
bool isFinalUploadError(qint64 code);  // of a file that is about to go up
bool isFinalOwnError(qint64 code);     // of any task
bool isFinalParentError(qint64 code);  // of the folder that it belongs to

bool isTooDeep(qint64 code);
CLOUD_API bool isForbiddenName(qint64 code);
CLOUD_API bool isInvalidName(qint64 code);
// With what a file of the mounted drive fails whose folder has failed with the code.
qint64 ofFileBelow(qint64 code);

// The service has two codes for a file above the account's limit: the user gets the one that tells the limit of his VIP
// level. Levels without one have that of the lowest.
bool isOverSizeCode(qint64 code);
bool hasOverSizeCode(int vipLevel);
qint64 overSizeCode(int vipLevel);

}  // namespace result

// The text for the user, empty for code 0. nodeType is a NodeType. The texts of FilesFailedUp and
// FilesFailedDown hold a %1 for the number of files.
CLOUD_API QString CloudErrorDescription(qint64 code, ErrOpType kind, int nodeType);
// What the service said when it last refused something with this code. Its words stand in the text for the
// user where there are none of our own.
CLOUD_API void rememberServiceReason(qint64 code, const QString& reason);

// The code for a reason that the service gives as text: its number, or that of a known message, or 1. Only an
// empty reason gives 0.
CLOUD_API qint64 getErrCode(const QString& reason);

// The code that a known message inside an answer stands for, 0 when there is none. isCatalog: it is about the
// name of a folder.
CLOUD_API qint64 errorCodeInText(const QString& answer, bool isCatalog);
