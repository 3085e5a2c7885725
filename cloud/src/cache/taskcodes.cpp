#include "cache/taskcodes.h"

#include <algorithm>
#include <initializer_list>

#include "net/resultcodes.h"

namespace task {

namespace {
template <class Number>
bool isOneOf(Number code, std::initializer_list<Number> codes) {
    return std::find(codes.begin(), codes.end(), code) != codes.end();
}
}  // namespace

bool isOfService(qint64 code) {
    constexpr qint64 SmallestOfService = 1000000;
    return code >= SmallestOfService && code != FolderNotDownloaded && code != NoWritePermission &&
           code != LocalParentMissing && !net::isInvalidLoginCode(code);
}

bool isFinalCodeGroup1(int code) { return isOneOf(code, {200000650, 1809011800, 1909011536, 4010316}); }
bool isFinalCodeGroup2(int code) { return isOneOf(code, {9470, 1809012000, 1909011520, 1909011504}); }
bool isFinalCodeGroup3(int code) { return isOneOf(code, {200000400, 1809010001, 1909011999, 4000002, 1909011529}); }

static bool isInFinalGroup(qint64 code) {
    const int low = int(code);
    return isFinalCodeGroup1(low) || isFinalCodeGroup2(low) || isFinalCodeGroup3(low);
}
bool isFinalParentError(qint64 code) { return isInFinalGroup(code) || isOneOf<qint64>(code, {1909011543, 1909011500}); }
bool isFinalOwnError(qint64 code) { return isFinalParentError(code) || isOneOf<qint64>(code, {202259470, 202250400}); }

bool isFinalUploadError(qint64 code) { return isFinalOwnError(code) || isOneOf<qint64>(code, {1000001, 2010105}); }

bool isOverSizeCode(qint64 code) { return isOneOf<qint64>(code, {208000516, 4010319}); }
qint64 overSizeCode(int vipLevel) { return 2080005150 + (hasOverSizeCode(vipLevel) ? vipLevel : 0); }
bool hasOverSizeCode(int vipLevel) { return vipLevel >= 0 && vipLevel <= 3; }

}  // namespace task
