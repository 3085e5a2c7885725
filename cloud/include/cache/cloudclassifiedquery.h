#pragma once
// Lists the pictures, music, videos and documents of the personal disk for the host's pages.
//
// The first files of each of these four kinds are kept in memory and in the database (db/classifiedquerydb.h). If a
// call for the first page repeats the last question (the same account, order and so on), it delivers them at once. Then
// it asks the service, and keeps the answer for the next time. If no files were kept or the question is another one,
// the call waits for the answer, delivers up to 100 files of it, and keeps the rest for the next page.
//
// Each kind has one query at a time, except for calls from OnPage. If a second caller has the same question, it waits
// for the answer and shares it. With another question or a refresh it waits until it can ask. Callers for different
// kinds never wait for each other.
//
// Calls wait for the service. They pass the files to OnPage on the caller's thread, without a lock. OnPage may call
// getIndividualContent() again.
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
    // goesOn: the files come from an earlier query and may be outdated. The service hasn't answered the new one yet.
    using OnPage = std::function<void(QVector<CloudFile2>& files, bool goesOn)>;

    void initAccount(const QString& account);  // loads its files from the database
    // cursor: if this call asks the service, is set to the place where its list continues, except for pictures.
    // refresh: delivers only the service's answer, and no files from memory.
    // dropStored: also deletes this query's files in the database. Has no effect if the call repeats the last question
    // without `refresh`, or if the last question came from another account.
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
    cloudcore::Bell m_isLoaded;
};
extern template class Singleton<CloudClassifiedQuery>;
