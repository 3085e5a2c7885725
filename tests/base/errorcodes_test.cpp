/*
 * Checks how numeric error codes are judged, worded and recovered from text. One part decides
 * whether a transfer may be tried again, another turns a code, a kind of operation and a node type
 * into a sentence for the user. Reasons given to rememberServiceReason() are kept under their
 * code, and CloudErrorDescription() picks them up in a later call.
 */
#include "base/text/errorcodemanagement.h"

#include <gtest/gtest.h>

#include "base/records/cloudfilebase.h"

TEST(ErrorCodes, OnlyLastingRefusalsEndTheTries) {
    for (const qint64 lasting : {506, 509, 6001, 200000650, 9470, 200000400, 202250400})
        EXPECT_TRUE(ErrorCodeManagement::isNoRetryErrorCode(lasting)) << lasting;
    // Success, broken connections, an expired address, a missing parent folder that is made again, an ended login that
    // is renewed, and an unknown code.
    for (const qint64 passing : {0, 1, 6, 28, 521, 4000010, 4006, 123456789})
        EXPECT_FALSE(ErrorCodeManagement::isNoRetryErrorCode(passing)) << passing;
}

TEST(ErrorCodes, TellTheUserWhatWentWrong) {
    const auto text = [](qint64 code, ErrOpType kind = ErrOpUpload, int node = NodeFile) {
        return CloudErrorDescription(code, kind, node);
    };
    EXPECT_EQ(text(0), "");
    // This text keeps a placeholder for the number of files, which the caller must fill with
    // arg().
    EXPECT_EQ(text(result::FilesFailedUp).arg(3), "3 files could not be uploaded.");
    EXPECT_EQ(text(result::FilesFailedDown).arg(2), "2 files could not be downloaded.");
    EXPECT_EQ(text(200000650), "The folders are nested too deeply.");
    EXPECT_EQ(text(4000010), "The target folder no longer exists in the cloud.");
    EXPECT_EQ(text(4000010, ErrOpDownload), "The file no longer exists in the cloud.");
    EXPECT_EQ(text(9508), "The local file doesn't exist.");
    for (const qint64 taken : {200000409, 1909011500}) EXPECT_EQ(text(taken, ErrOpNone), "This name is taken.");
    EXPECT_EQ(text(77), "The file could not be uploaded (error 77).");
    EXPECT_EQ(text(1909011543, ErrOpDownload, NodeFolder), "The folder could not be downloaded (error 1909011543).");
    EXPECT_EQ(text(-1, ErrOpNone), "The operation failed (error -1).");
}

TEST(ErrorCodes, TheServicesReasonStandsWhereThereIsNoTextOfOurs) {
    const auto text = [](qint64 code) { return CloudErrorDescription(code, ErrOpNone, NodeFile); };
    // The quotes stay, the line break and the space become one space, and the value after token=
    // is masked. The empty reason that follows must not wipe this one.
    rememberServiceReason(4000001, "\"localUpdatedAt\" is\n no time, token=abcdef");
    rememberServiceReason(4000001, "");
    rememberServiceReason(200000650, "too deep");
    EXPECT_EQ(text(4000001), "The operation failed (error 4000001). \"localUpdatedAt\" is no time, token=***");
    EXPECT_EQ(text(200000650), "The folders are nested too deeply.");
}

TEST(ErrorCodes, AReasonNeverPassesForSuccess) {
    // Only an empty reason may give 0. A literal "0" comes from a failure, so it becomes the
    // general code 1, as unknown text does.
    const std::vector<std::pair<const char*, qint64>> reasons{
        {"", 0},
        {"1909011536", 1909011536},
        {" 9470 ", 9470},
        {"0", 1},
        {"something else", 1},
        {"name: content is sensitive words", 9470},
        {"x its length exceeds the maximum 255", 200001400},
        {"content is sensitive words; The size of the content is over the maximum", 208000516}};
    for (const auto& [reason, code] : reasons) EXPECT_EQ(getErrCode(reason), code) << reason;
    // With true as second argument, the phrase that gives 9470 above gives 200002400.
    EXPECT_EQ(errorCodeInText("content is sensitive words", true), 200002400);
}
