#include "cache/cloudclassifiedquery.h"

#include <QThread>

#include "account/accountmanager.h"
#include "base/log.h"
#include "db/classifiedquerydb.h"
#include "net/classic/cloudnet.h"

template class Singleton<CloudClassifiedQuery>;

namespace {

using Find = CloudFindContentRequest;
using Found = QVector<CloudFile2>;

constexpr int contentTypes[] = {Find::Pictures, Find::Videos, Find::Music, Find::Documents};
constexpr int PageSize = 100;
constexpr int MostAtFirst = 400;  // for the first page, the service is asked until it has sent this many files
constexpr int NumbersAtOnce = 200;

bool isSameQuestion(const Find& a, const Find& b) {
    return a.account == b.account && a.contentSortType == b.contentSortType && a.sortDirection == b.sortDirection &&
           (a.contentType != Find::Videos || (a.minDuration == b.minDuration && a.maxDuration == b.maxDuration));
}

// Adds the next files to `files`. Then `at` tells where the list continues, or that it has ended.
qint64 fetchNext(Find& at, Found& files) {
    CloudNet client(at.account);
    if (client.login() != net::Success) {
        CLOUD_LOG(level::warning) << " login failed!";
        return net::Failed;
    }
    const int before = files.size();
    bool isLast = true;
    qint64 code;
    if (at.contentType == Find::Pictures) {
        qint64 reached = at.endNumber;
        code = client.getIndividualContentFromIngested(at, files, reached, isLast);
        at.startNumber = int(reached) + 1;
        at.endNumber = at.startNumber + NumbersAtOnce - 1;
    } else {
        code = client.getIndividualContentByES(at, files, at.sortValues, isLast);
    }
    // The service may say that more files follow, but send none. Without this check, the caller would ask for ever.
    if (code == net::Success) at.noMoreData = isLast || files.size() == before;
    return code;
}

}  // namespace

// One kind of files, such as pictures: its query, and the files that are in memory.
struct CloudClassifiedQuery::Kind {
    struct Running {
        Find question;
        Qt::HANDLE thread;
        qint64 code = net::Failed;
    };

    std::mutex mutex;             // guards everything below except the bell
    Find at;                      // the last answered request, and where the service's list continues
    Found first;                  // the answer to the last request for a first page
    Found ahead;                  // files for the next page
    bool isFirstCurrent = false;  // false from a request for the first page until its answer has replaced `first`
    std::shared_ptr<Running> running;
    Bell bell;  // rings when a query has ended

    // Begins a query and returns null. If another query is running, returns that one instead.
    std::shared_ptr<const Running> startOrFind(const Find& question) {
        std::lock_guard lock(mutex);
        if (running) return running;
        running = std::make_shared<Running>(Running{question, QThread::currentThreadId()});
        return {};
    }
    bool isAtWork(const std::shared_ptr<const Running>& query) {
        std::lock_guard lock(mutex);
        return running == query;
    }
    void answered(qint64 code) {
        std::lock_guard lock(mutex);
        running->code = code;
    }
    void end() {
        {
            std::lock_guard lock(mutex);
            running.reset();
        }
        bell.ring();
    }
};

// One call of getIndividualContent().
struct CloudClassifiedQuery::Query {
    Kind& kind;
    const Find& question;
    const OnPage& onPage;
    QString& cursor;
    bool isFirstPage = false, isRefresh = false;

    bool isWanted() const { return AccountManager::instance()->checkAccountNotChanged(question.account); }
    void begin(bool refresh, bool dropStored);
    bool deliverAhead();
    qint64 askService(bool isDue);
    bool share();
    void deliver(Found& files, bool goesOn) const;
    void keep(const Find& at, const Found& files, int delivered);
};

CloudClassifiedQuery::CloudClassifiedQuery() : m_kinds(new Kind[std::size(contentTypes)]) {}
CloudClassifiedQuery::~CloudClassifiedQuery() = default;

CloudClassifiedQuery::Kind* CloudClassifiedQuery::kindOf(int contentType) {
    const auto found = std::find(std::begin(contentTypes), std::end(contentTypes), contentType);
    return found == std::end(contentTypes) ? nullptr : &m_kinds[found - std::begin(contentTypes)];
}

void CloudClassifiedQuery::initAccount(const QString& account) {
    m_loading++;
    for (const int contentType : contentTypes) {
        Find stored;
        Found files;
        stored.account = account;
        stored.contentType = contentType;
        ClassifiedQueryDb::instance()->loadClassifiedQueryFiles(account, stored, files);
        Kind& kind = *kindOf(contentType);
        std::lock_guard lock(kind.mutex);
        kind.at = stored;
        kind.first = files;
        kind.ahead.clear();
        kind.isFirstCurrent = true;
    }
    m_loading--;
    m_isLoaded.ring();
}

// Prepares `ahead`, the files that this call can deliver at once: none for a new question or a refresh, all of `first`
// for the first page. For a later page, an earlier call has left them there.
void CloudClassifiedQuery::Query::begin(bool refresh, bool dropStored) {
    std::unique_lock lock(kind.mutex);
    isFirstPage = question.startNumber <= 1;
    isRefresh = refresh || !isSameQuestion(question, kind.at);
    if (isFirstPage) kind.isFirstCurrent = false;
    if (!isRefresh) {
        if (isFirstPage) kind.ahead = kind.first;
        return;
    }
    const bool isSameAccount = question.account == kind.at.account;
    kind.ahead.clear();
    lock.unlock();
    if (isSameAccount && dropStored)
        ClassifiedQueryDb::instance()->deleteClassifiedQueryFiles(question.account, question.contentType);
}

// Does nothing if the account has changed since the question: the new user mustn't see these files.
void CloudClassifiedQuery::Query::deliver(Found& files, bool goesOn) const {
    if (isWanted()) onPage(files, goesOn);
}

bool CloudClassifiedQuery::Query::deliverAhead() {
    Found files;
    bool goesOn;
    {
        std::lock_guard lock(kind.mutex);
        if (!isSameQuestion(question, kind.at)) return false;
        files.swap(kind.ahead);
        goesOn = !kind.isFirstCurrent;
    }
    if (!files.isEmpty()) deliver(files, goesOn);
    return !files.isEmpty();
}

qint64 CloudClassifiedQuery::Query::askService(bool isDue) {
    Find at = question;
    {
        std::lock_guard lock(kind.mutex);
        if (!isFirstPage && isSameQuestion(question, kind.at)) at = kind.at;
    }
    const int wanted = isFirstPage ? MostAtFirst : PageSize;
    Found files;
    qint64 code = net::Success;
    // If the caller has already got all first files from memory, the next page mustn't repeat them. So all new files
    // count as delivered, and keep() puts none into `ahead`.
    int delivered = !isDue && isFirstPage ? MostAtFirst + NumbersAtOnce : 0;
    const auto deliverPage = [&] {
        Found page = files.mid(0, PageSize);
        delivered = page.size();
        isDue = false;
        deliver(page, false);
    };
    while (code == net::Success && !at.noMoreData && files.size() < wanted && isWanted()) {
        code = fetchNext(at, files);
        cursor = at.sortValues;
        if (isDue && files.size() >= PageSize) deliverPage();
    }
    if (code != net::Success) {
        CLOUD_LOG(level::warning) << " getIndividualContent failed, start_number = " << at.startNumber
                                  << " , contentType = " << at.contentType << ", err = " << code;
        if (files.size() < PageSize) return code;
    }
    if (!isWanted()) return net::Success;
    if (isDue) deliverPage();
    keep(at, files, delivered);
    return net::Success;
}

// Delivers the files that another call has just fetched for the same question. The first page leaves out what `ahead`
// keeps for the next page. Returns false if a query with another question has replaced the files.
bool CloudClassifiedQuery::Query::share() {
    if (!isWanted()) return true;
    Found files;
    {
        std::lock_guard lock(kind.mutex);
        if (!isSameQuestion(question, kind.at)) return false;
        if (question.startNumber <= 1)
            files = kind.first.mid(0, kind.first.size() - kind.ahead.size());
        else
            files.swap(kind.ahead);
    }
    deliver(files, false);
    return true;
}

void CloudClassifiedQuery::Query::keep(const Find& at, const Found& files, int delivered) {
    {
        std::lock_guard lock(kind.mutex);
        kind.at = at;
        if (isFirstPage) {
            kind.isFirstCurrent = true;
            kind.first = files;
            kind.ahead = files.mid(delivered);
        } else {
            kind.ahead += files.mid(delivered);
        }
    }
    if (isFirstPage) ClassifiedQueryDb::instance()->saveClassifiedQueryFiles(at, files);
}

qint64 CloudClassifiedQuery::getIndividualContent(const Find& question, const OnPage& onPage, QString& cursor,
                                                  bool refresh, bool dropStored) {
    m_isLoaded.await([this] { return m_loading == 0; });
    Kind* const found = kindOf(question.contentType);
    if (!found) {
        CLOUD_LOG(level::warning) << " contentType is error contentType = " << question.contentType;
        return net::Failed;
    }
    Kind& kind = *found;
    Query query{kind, question, onPage, cursor};

    bool isNested = false;
    while (const auto other = kind.startOrFind(question)) {
        isNested = other->thread == QThread::currentThreadId();
        if (isNested) break;
        kind.bell.await([&] { return !kind.isAtWork(other); });
        // The other query has ended. If it had the same question and this is no refresh, this call shares its result.
        if (refresh || !isSameQuestion(question, other->question)) continue;
        if (other->code != net::Success) return net::Failed;
        if (query.share()) return net::Success;
    }
    const std::unique_ptr<Kind, void (*)(Kind*)> turn(isNested ? nullptr : &kind, [](Kind* ended) { ended->end(); });

    if (!query.isWanted()) return net::Success;  // the account has changed: begin() would drop the new user's files
    query.begin(refresh, dropStored);
    const bool isDelivered = !query.isRefresh && query.deliverAhead();
    const qint64 code = isNested && isDelivered ? net::Success : query.askService(!isDelivered);
    if (!isNested) kind.answered(code);
    return isDelivered ? net::Success : code;
}
