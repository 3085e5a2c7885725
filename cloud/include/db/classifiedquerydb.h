#pragma once
// The latest listing of each account and category (pictures, music, videos, documents), so that a page can be
// filled before the service has answered.
//
// Any thread may call any member; a listing is written as a whole, and read as a whole. Nothing throws.
#include <QVector>

#include "base/api.h"
#include "base/db/dbbase.h"
#include "base/records/requests.h"
#include "core/singleton.h"

class CLOUD_API ClassifiedQueryDb : public DbBase, public Singleton<ClassifiedQueryDb> {
    friend class Singleton<ClassifiedQueryDb>;

public:
    // Replaces the listing of the request's account and contentType. After a failure (false) there is none.
    bool saveClassifiedQueryFiles(const CloudFindContentRequest& request, const QVector<CloudFile2>& files);
    void deleteClassifiedQueryFiles(const QString& account, int contentType);
    // Appends the listing to the files and sets the request to the one that it was saved with. Where there is
    // none, both stay as they are.
    bool loadClassifiedQueryFiles(const QString& account, CloudFindContentRequest& request, QVector<CloudFile2>& files);

protected:
    ClassifiedQueryDb();
    virtual ~ClassifiedQueryDb() = default;

private:
    bool replace(const CloudFindContentRequest& request, const QVector<CloudFile2>& files);
    bool remove(const QString& account, int contentType);
};
