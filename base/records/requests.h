#pragma once
// What the host or its pages ask for, such as a list or a search, and what a search finds. These values have no lock:
// threads copy them instead of sharing them.
#include <QDateTime>
#include <QString>

#include "base/api.h"

// One page of a list. Positions count from 1. The cursor tells the service where this page begins. It came with the
// previous page, and is empty for the first one.
class CLOUD_API CloudRange {
public:
    int toPage = 1;
    int pageSize = 100;

    int begin() const { return (toPage - 1) * pageSize + 1; }
    int end() const { return toPage * pageSize; }
    // Goes to the next page. It repeats at least the last item of this page, so that the caller notices if items have
    // moved meanwhile. A request can only name a page's number and size. So the pages differ in size; none has more
    // than `largest` items.
    void turn(int largest) {
        const int last = end();
        int reached = last;
        for (int size = largest; size > largest / 2; --size) {
            const int number = (last - 1) / size + 1;
            if (number * size <= reached) continue;
            reached = number * size;
            toPage = number;
            pageSize = size;
        }
    }

    QString pageCursor() const { return m_cursor; }
    void setPageCursor(const QString& next) { m_cursor = next; }

private:
    QString m_cursor;
};

struct CLOUD_API CloudContentReqBase {
    QString account;
    QString catalogID;   // the folder; for the root "/" (PDS API) or an empty text (families and groups)
    QString contentID;   // the file, if the request is about a file
    QString revisionID;  // a version of the file; empty: the current one
    QString cloudID;     // the family or group
    QString sessionId;   // the session of the safe box
    QString path;        // the path at the service
    int businessType = 0;
    int filterType = 0;  // 0: everything; 1: folders only
    int contentType = 0;
    int catalogType = 0;
    int catalogSortType = 0;
    int contentSortType = 0;
    int sortDirection = 0;
    // The first and the last item that the answer shall contain, counted from 1. Some requests use `range` instead.
    int startNumber = 1;
    int endNumber = 200;
    QString contentSuffix;
    CloudRange range;
};

// A search for one category of files on the personal disk.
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
    // Tells the service where the search continues. It has sent this text with the previous page.
    QString sortValues;
    qint64 minDuration = 0;  // seconds, for videos only; 0: no limit
    qint64 maxDuration = 0;
    QDateTime beginDate = QDateTime::fromSecsSinceEpoch(0);  // 1970: no limit
    QDateTime endDate = QDateTime::fromSecsSinceEpoch(0);
    bool noMoreData = false;
};

// One file that a category search found.
struct CLOUD_API CloudFile2 {
    int isShared = 0;
    qint64 contentSize = 0;
    qint64 duration = 0;  // in seconds, for videos and music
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

// An H5 page asks for the list of a folder. requestTag and requestSeq go back unchanged with the answer.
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
    int keepCached = 0;  // has no effect, but hosts set it
    QString requestTag;
    int requestSeq = 0;

    // Returns the number that the family service uses for photo directories, and 0 for all others.
    static int convType(int dirType) { return dirType == FamilyPhotoAlbums ? 111 : dirType == FamilyPhotos ? 112 : 0; }
};

// An H5 page asks to download or open something. All texts come from outside: safeLocalName() must make them safe
// before they become part of a local path.
struct CLOUD_API CloudH5DownloadRequest {
    enum Kind { File = 0, Folder = 1 };

    QString account;  // empty: the current account
    QString sid;
    QString currentSid;
    int type = File;
    QString name;
    qint64 size = 0;
    int businessType = 0;
    QString sessionId;
    QString MD5;
    QString serverFilePath;
    int contentType = 0;  // the page's number for the kind of file or folder
    QString businessRootSid;
    QString version;
    int openMode = 0;  // 1 or 2: the host wants to open the file after the download
    int pdsListing = 0;
    QString thumbnailUrl;
    int notifyFlag = 0;
    QString requestText;  // the page's request: JSON, which may have other text before it
    QString requestTag;
    int requestSeq = 0;
};
