#pragma once
// What a listing, a search or a page of the host asks for, and what a search finds. Plain values: the caller
// fills one, passes it on and copies it freely; nobody shares one between threads.
#include <QDateTime>
#include <QString>

#include "base/api.h"

// One page of a listing. Positions count from 1; the cursor is what the service gave for the page to fetch
// and is empty for the first one.
class CLOUD_API CloudRange {
public:
    int toPage = 1;
    int pageSize = 100;

    int begin() const { return (toPage - 1) * pageSize + 1; }
    int end() const { return toPage * pageSize; }

    QString pageCursor() const { return cursor; }
    void setPageCursor(const QString& next) { cursor = next; }

private:
    QString cursor;
};

struct CLOUD_API CloudContentReqBase {
    QString account;
    QString catalogID;   // the folder; "/" is the personal drive's root, none a shared space's
    QString contentID;   // the file, for requests about one
    QString revisionID;  // of that file; empty: the current content
    QString cloudID;     // the family or group space
    QString sessionId;   // of the safe box
    QString path;        // at the service
    int businessType = 0;
    int filterType = 0;  // 0 everything, 1 folders only
    int contentType = 0;
    int catalogType = 0;
    int catalogSortType = 0;
    int contentSortType = 0;
    int sortDirection = 0;
    // For requests that count items; the default is the first page. Those that count pages read the range.
    int startNumber = 1;
    int endNumber = 200;
    QString contentSuffix;
    CloudRange range;
};

// A search for one category of the personal disk.
struct CLOUD_API CloudFindContentRequest {
    enum ContentType { Pictures = 1, Music = 2, Videos = 3, Documents = 5 };

    QString account;
    QString contentSuffix;
    int contentType = 0;
    int contentSortType = 0;
    int secondSortType = 0;
    int sortDirection = 0;
    int startNumber = 1;
    int endNumber = 100;
    QString sortValues;      // where the search goes on: what the service gave with the page before
    qint64 minDuration = 0;  // seconds, videos only; 0: no bound
    qint64 maxDuration = 0;
    QDateTime beginDate = QDateTime::fromSecsSinceEpoch(0);  // the epoch: no bound
    QDateTime endDate = QDateTime::fromSecsSinceEpoch(0);
    bool noMoreData = false;
};

// One file that a category search found.
struct CLOUD_API CloudFile2 {
    int isShared = 0;
    qint64 contentSize = 0;
    qint64 duration = 0;  // seconds, videos and music
    int contentType = 0;
    QString contentID;
    QString parentCatalogID;
    QString contentName;
    QString contentSuffix;
    QString thumbnailURL;
    QString midthumbnailURL;
    QString bigthumbnailURL;
    QString presentURL;
    QString presentLURL;
    QString presentHURL;
    QString digest;
    QString path;
    QString modifier;
    QString owner;
    QDateTime uploadTime;
    QDateTime shootingTime;
    QDateTime updateTime;
};

// A page of the host asks for a folder's listing. The tag and number go back unchanged with the answer.
class CLOUD_API H5fileListParam : public CloudRange {
public:
    enum DirType { FamilyList = -127, GroupList = -128, FamilyPhotos = 11, FamilyPhotoAlbums = -126 };

    QString account;
    int type = 0;  // business type
    QString cloudID;
    QString catalogID;
    QString directoryName;
    QString path;
    int h5CatalogType = 0;
    int dirType = 0;
    int filterType = 0;
    int catalogSortType = 0;
    int contentSortType = 0;
    int sortDirection = 0;
    int keepCached = 0;  // hosts set it; a listed folder is in order and cached either way
    QString requestTag;
    int requestSeq = 0;

    // The catalogue type by which the family service knows the photo kinds of directory; 0 for any other.
    static int convType(int dirType) { return dirType == FamilyPhotoAlbums ? 111 : dirType == FamilyPhotos ? 112 : 0; }
};

// A page of the host asks to download or open something. Every text comes from outside: name and sid go
// through safeLocalName() before they become part of a local path.
struct CLOUD_API CloudH5DownloadRequest {
    enum Kind { File = 0, Folder = 1 };

    QString account;  // empty: the current one
    QString sid;
    QString currentSid;
    int type = File;
    QString name;
    qint64 size = 0;
    int businessType = 0;
    QString sessionId;
    QString MD5;
    QString serverFilePath;
    int contentType = 0;  // the host's kind of catalogue
    QString businessRootSid;
    QString version;
    int openMode = 0;  // 1 and 2: open it after the download
    int pdsListing = 0;
    QString thumbnailUrl;
    int notifyFlag = 0;
    QString requestText;  // the page's own JSON object, maybe with other characters before it
    QString requestTag;
    int requestSeq = 0;
};
