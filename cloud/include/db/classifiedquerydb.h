#pragma once
// Keeps the first files of the latest listing of each account and category (pictures, music, videos, documents), so
// that a page can show something before the service has answered.
//
// Any thread may call any member. A listing is written and read as a whole. No member throws.
#include <QVector>

#include "base/api.h"
#include "base/db/dbbase.h"
#include "base/records/requests.h"
#include "core/singleton.h"

class CLOUD_API ClassifiedQueryDb : public DbBase, public Singleton<ClassifiedQueryDb> {
    friend class Singleton<ClassifiedQueryDb>;

public:
    // Replaces the listing of the request's account and contentType. On failure returns false and tries to delete
    // the old listing.
    bool saveClassifiedQueryFiles(const CloudFindContentRequest& request, const QVector<CloudFile2>& files);
    void deleteClassifiedQueryFiles(const QString& account, int contentType);
    // Appends the listing of the account and of request.contentType to `files`. Sets the members of `request` to the
    // account, order and limits of the playing time with which the listing was saved. If there is no listing, or if
    // reading fails (false), `files` and `request` stay unchanged.
    bool loadClassifiedQueryFiles(const QString& account, CloudFindContentRequest& request, QVector<CloudFile2>& files);

protected:
    ClassifiedQueryDb();
    virtual ~ClassifiedQueryDb() = default;

private:
    bool replace(const CloudFindContentRequest& request, const QVector<CloudFile2>& files);
    bool remove(const QString& account, int contentType);
};
extern template class Singleton<ClassifiedQueryDb>;
