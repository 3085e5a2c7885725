#pragma once
// What the result codes of the service and of transfers mean: to the user, and to a loop that may try again.
// One table holds both (errorcodemanagement.cpp). Any thread may call these.
#include <QString>

#include "base/api.h"

// Which list an error is told in: the same code reads differently for uploads and downloads.
enum ErrOpType { ErrOpNone = 0, ErrOpUpload = 1, ErrOpDownload = 2 };

class CLOUD_API ErrorCodeManagement {
public:
    // Another try can't help until the file, its folder or the account has changed.
    static bool isNoRetryErrorCode(qint64 code);
    // The service no longer takes the login token.
    static bool isInvalidLoginCode(qint64 code);
};

// The text for the user, empty for code 0. nodeType is a NodeType. The texts of FilesNotUploaded and
// FilesNotDownloaded hold a %1 for the number of files.
CLOUD_API QString CloudErrorDescription(qint64 code, ErrOpType kind, int nodeType);
// What the service said when it last refused something with this code. Its words stand in the text for the
// user where there are none of our own.
CLOUD_API void rememberServiceReason(qint64 code, const QString& reason);
constexpr qint64 FilesNotUploaded = 300000001;
constexpr qint64 FilesNotDownloaded = 300000003;

// The code for a reason that the service gives as text: its number, or that of a known message, or 1. Only an
// empty reason gives 0.
CLOUD_API qint64 getErrCode(const QString& reason);

// The code that a known message inside an answer stands for, 0 when there is none. isCatalog: it is about the
// name of a folder.
CLOUD_API qint64 errorCodeInText(const QString& answer, bool isCatalog);
