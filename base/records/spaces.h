#pragma once
// Accounts, families and groups with their members, photo albums, and facts about a space.
//
// Threads may share the records that derive from CloudFileBase: their numbers are atomic, and texts and times are read
// and written under the record's own lock.
#include <QVector>

#include "base/api.h"
#include "base/records/cloudfolder.h"

struct CLOUD_API CloudAccountNumbers {
    // In the classic tree: 1 once a listing or an upload has succeeded. 0 before that, and after the service has
    // forbidden or frozen the account.
    QAtomicInt currentStatus{0};
    // While the account's folders are listed again, the host shows a message. This is its id; -1: no message.
    QAtomicInt refreshWorkId{-1};
    QAtomicInt runningRefreshCount{0};
};
class CLOUD_API CloudAccount : public CloudFolder, public CloudAccountNumbers {};

// Sizes in MiB.
struct CLOUD_API CloudDiskNumbers {
    AtomicInt64 diskSize{0};
    AtomicInt64 freeDiskSize{0};
};
class CLOUD_API CloudDiskInfo : public CloudFolder, public CloudDiskNumbers {};

struct CLOUD_API AccountInfo {
    QString account;
    QString accountType;
};

struct CLOUD_API CloudGroupNumbers {
    QAtomicInt headType{0};
    AtomicInt64 upgradeResult{0};
};
class CLOUD_API CloudGroup : public CloudFolder, public CloudGroupNumbers {
#define CLOUDGROUP_FIELDS(X)    \
    X(QString, creatorNickName) \
    X(QString, optNickName)     \
    X(QString, headPortraitUrl) \
    X(QString, headPortraitSid) \
    X(AccountInfo, accountInfo)
    RECORD_FIELDS(CLOUDGROUP_FIELDS)
};

struct CLOUD_API CloudFamilyNumbers {
    QAtomicInt cloudType{0};
    QAtomicInt hiddenOnTv{0};
};
class CLOUD_API CloudFamily : public CloudGroup, public CloudFamilyNumbers {
#define CLOUDFAMILY_FIELDS(X) \
    X(QString, cloudNickName) \
    X(QString, cloudDesc)
    RECORD_FIELDS(CLOUDFAMILY_FIELDS)
};

struct CLOUD_API CloudPhotoNumbers {
    QAtomicInt photoType{0};
    QAtomicInt theme{0};
    QAtomicInt contentNum{0};
};
// A photo album.
class CLOUD_API CloudPhoto : public CloudFolder, public CloudPhotoNumbers {
#define CLOUDPHOTO_FIELDS(X)      \
    X(QDateTime, themeDate)       \
    X(QString, photoCoverID)      \
    X(QString, photoCoverURL)     \
    X(QString, commonAccount)     \
    X(QString, commonAccountType) \
    X(QString, ownerAccount)      \
    X(QString, ownerAccountType)
    RECORD_FIELDS(CLOUDPHOTO_FIELDS)
};

// A person in a family or group. `sid` is the person's account, `psid` the id of the family or group.
struct CLOUD_API FamilyMemberNumbers {
    QAtomicInt isDefaultHeadPicture{0};
    QAtomicInt relation{0};
    QAtomicInt hiddenOnTv{0};
};
class CLOUD_API FamilyMember : public CloudFileBase, public FamilyMemberNumbers {
#define FAMILYMEMBER_FIELDS(X) \
    X(QString, cloudNickName)  \
    X(QString, userImageURL)   \
    X(QString, userImageID)    \
    X(QString, memberAccount)  \
    X(QString, memberAccountType)
    RECORD_FIELDS(FAMILYMEMBER_FIELDS)
};

struct CLOUD_API GroupMemberNumbers {
    QAtomicInt isAdmin{0};
    QAtomicInt roleID{0};
};
class CLOUD_API GroupMember : public CloudFileBase, public GroupMemberNumbers {
#define GROUPMEMBER_FIELDS(X)      \
    X(QString, portraitUrl)        \
    X(QString, portraitId)         \
    X(QString, bigPortraitUrl)     \
    X(QString, inviteUserNickName) \
    X(QString, accountName)        \
    X(QString, accountType)
    RECORD_FIELDS(GROUPMEMBER_FIELDS)
};

// One file of an entry in a space's activity feed.
struct CLOUD_API dynamicContent {
    QString contentID;
    QString contentName;
    QString contentSize;
    int contentType = 0;
    QString createTime;
    QString dynamicID;
    QString isExist;
    int userContentType = 0;
};

// One entry of a space's activity feed. It is filled before threads share it, and only read afterwards.
struct CLOUD_API UserLatestDynamicInfo {
    QString dynamicID;
    QAtomicInt dynamicType{0};
    QString dynamicTitle;
    QString accountName;
    QString accountType;
    QString nickName;
    QString spaceID;
    QString createTime;
    QString contentAmount;
    QVector<dynamicContent> contentList;
};

// The user's mounted drive, as the service describes it.
struct CLOUD_API MountDiskBaseInfo {
    QString driveId;
    QString owner;
    QString ownerType;
    QString message;
    QString code;  // "0000": success
    QDateTime createdAt;
    QDateTime updatedAt;
    qint64 usedSize = 0;
    qint64 totalSize = 0;
    int status = 0;
    int reason = 0;

    bool isValid() const { return !driveId.isEmpty(); }  // true if the drive exists
};
