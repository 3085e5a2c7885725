#pragma once
// The personal disk's pictures, music, videos and documents, as pages list them.
//
// The first files of each kind are kept in memory and in the database (db/classifiedquerydb.h), so that a
// page has them at once; meanwhile the service is asked, and what it says takes their place. Further pages
// are fetched ahead. The four kinds never wait for each other. Of one kind a single query runs at a time:
// whoever asks the same question shares its files, another question waits for its end. Calls block; files are
// handed over on the caller's thread without a lock, and whoever asks again from in there never waits for
// himself.
#include <QVector>
#include <atomic>
#include <functional>
#include <memory>

#include "base/api.h"
#include "base/async/bell.h"
#include "base/records/requests.h"
#include "core/singleton.h"

class CLOUD_API CloudClassifiedQuery : public Singleton<CloudClassifiedQuery> {
    friend class Singleton<CloudClassifiedQuery>;

public:
    // goesOn: the files are from memory and belong to the same list as those before.
    using OnPage = std::function<void(QVector<CloudFile2>& files, bool goesOn)>;

    void initAccount(const QString& account);  // reads what is stored of it
    // cursor: where the service's own list goes on. refresh: nothing from memory. dropStored: a question that
    // is asked anew forgets the stored answer to the one before.
    qint64 getIndividualContent(const CloudFindContentRequest& request, const OnPage& onPage, QString& cursor,
                                bool refresh, bool dropStored);

protected:
    CloudClassifiedQuery();
    virtual ~CloudClassifiedQuery();

private:
    struct Kind;
    struct Query;
    Kind* kindOf(int contentType);

    const std::unique_ptr<Kind[]> m_kinds;
    std::atomic<int> m_loading{0};
    Bell m_isLoaded;
};
