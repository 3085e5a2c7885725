#include "db/classifiedquerydb.h"

#include "account/accountnetconfig.h"
#include "base/db/table.h"
#include "base/log.h"
#include "base/text/redact.h"

template class Singleton<ClassifiedQueryDb>;

namespace {
// A row holds a file and the request that found it.
struct FoundFile : CloudFile2, CloudFindContentRequest {};

const Table<FoundFile>& contents() {
    using File = CloudFile2;
    using Request = CloudFindContentRequest;
    static const auto& table = *new Table<FoundFile>(
        "classifiedContents",
        {
            {"id", "INTEGER PRIMARY KEY AUTOINCREMENT NOT NULL"},
            {"account", "TEXT", NoSelector, field<&Request::account>()},
            {"contentID", "TEXT", NoSelector, field<&File::contentID>()},
            {"parentCatalogID", "TEXT", NoSelector, field<&File::parentCatalogID>()},
            {"contentName", "TEXT", NoSelector, field<&File::contentName>()},
            {"contentSuffix", "TEXT", NoSelector, field<&File::contentSuffix>()},
            {"contentSize", "BIGINT DEFAULT 0", NoSelector, field<&File::contentSize>()},
            {"uploadTime", "INTEGER DEFAULT 0", NoSelector, field<&File::uploadTime>()},
            {"updateTime", "INTEGER DEFAULT 0", NoSelector, field<&File::updateTime>()},
            {"shootingTime", "INTEGER DEFAULT 0", NoSelector, field<&File::shootingTime>()},
            {"playDuratio", "INTEGER DEFAULT 0", NoSelector, field<&File::duration>()},
            {"thumbnailURL", "TEXT", NoSelector, field<&File::thumbnailURL>()},
            {"midthumbnailURL", "TEXT", NoSelector, field<&File::midthumbnailURL>()},
            {"bigthumbnailURL", "TEXT", NoSelector, field<&File::bigthumbnailURL>()},
            {"presentURL", "TEXT", NoSelector, field<&File::presentURL>()},
            {"presentLURL", "TEXT", NoSelector, field<&File::presentLURL>()},
            {"presentHURL", "TEXT", NoSelector, field<&File::presentHURL>()},
            {"digest", "TEXT", NoSelector, field<&File::digest>()},
            {"path", "TEXT", NoSelector, field<&File::path>()},
            {"modifier", "TEXT", NoSelector, field<&File::modifier>()},
            {"owner", "TEXT", NoSelector, field<&File::owner>()},
            {"isShared", "INTEGER DEFAULT 0", NoSelector, field<&File::isShared>()},
            {"contentType", "INT DEFAULT -1", NoSelector, field<&Request::contentType>()},
            {"sortDirection", "INT DEFAULT -1", NoSelector, field<&Request::sortDirection>()},
            {"contentSortType", "INT DEFAULT -1", NoSelector, field<&Request::contentSortType>()},
            {"minPlayDuratio", "INTEGER DEFAULT 0", NoSelector, field<&Request::minDuration>()},
            {"maxPlayDuratio", "INTEGER DEFAULT 0", NoSelector, field<&Request::maxDuration>()},
        },
        {{"idxAccount", "account", Index::WithTable}, {"idxContentType", "contentType", Index::WithTable}});
    return table;
}
}  // namespace

ClassifiedQueryDb::ClassifiedQueryDb()
    : DbBase("classifieddb", AccountNetConfig::instance()->values().databasePassword, {}) {
    makeTables([this] { return contents().bringUpToDate(*this); });
}

// Writes everything in one transaction. Otherwise a crash could leave half of the listing, which would later be shown
// as the whole.
bool ClassifiedQueryDb::saveClassifiedQueryFiles(const CloudFindContentRequest& request,
                                                 const QVector<CloudFile2>& files) {
    const auto lock = hold();
    if (replace(request, files)) return true;
    CLOUD_LOG(level::warning) << " rollback, account = " << AccountDesensitization(request.account)
                              << ", contentType = " << request.contentType << ", count = " << files.size();
    remove(request.account, request.contentType);
    return false;
}

bool ClassifiedQueryDb::replace(const CloudFindContentRequest& request, const QVector<CloudFile2>& files) {
    DbTransaction transaction(*this);
    if (!transaction.hasBegun() || !remove(request.account, request.contentType)) return false;
    FoundFile row;
    static_cast<CloudFindContentRequest&>(row) = request;
    for (const CloudFile2& file : files) {
        static_cast<CloudFile2&>(row) = file;
        if (contents().insert(*this, row) == -1) return false;
    }
    return transaction.commit();
}

bool ClassifiedQueryDb::remove(const QString& account, int contentType) {
    return run("DELETE FROM classifiedContents WHERE account=? AND contentType=?", account, contentType);
}

void ClassifiedQueryDb::deleteClassifiedQueryFiles(const QString& account, int contentType) {
    const auto tell = [&] {
        CLOUD_LOG_PLAIN(level::info) << "DELETE FROM classifiedContents WHERE account='"
                                     << AccountDesensitization(account) << "' AND contentType=" << contentType;
    };
    tell();
    remove(account, contentType);
    tell();
}

bool ClassifiedQueryDb::loadClassifiedQueryFiles(const QString& account, CloudFindContentRequest& request,
                                                 QVector<CloudFile2>& files) {
    FoundFile row;
    CloudFile2& file = row;
    CloudFindContentRequest& savedWith = row;
    savedWith = request;
    QVector<CloudFile2> found;
    SqlQuery rows(db());
    rows.run(contents().select() + "WHERE account=? AND contentType=? ORDER BY id", account, request.contentType);
    while (rows.next()) {
        contents().read(rows, row);
        file.contentType = savedWith.contentType;
        found << file;
    }
    if (rows.hasFailed()) return false;
    files += found;
    request = savedWith;
    return true;
}
