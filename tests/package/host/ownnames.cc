// Classes of the host with the same names as classes of the library. If the library used the host's classes, the
// program would abort.
#include <cloudcore/net/request.h>
#include <cstdlib>

#include "net/request.h"
static_assert(isOfHost && sizeof(cloudcore::Request));  // both headers can be used

struct SqlQuery {
    virtual ~SqlQuery();
    virtual bool next();
};
SqlQuery::~SqlQuery() { std::abort(); }
bool SqlQuery::next() { std::abort(); }

// The library offers its own ThreadPool to hosts. If a host has another one, the library must still use its own.
struct ThreadPool {
    ThreadPool(unsigned, unsigned, int, const char*);
    virtual ~ThreadPool();
};
ThreadPool::ThreadPool(unsigned, unsigned, int, const char*) { std::abort(); }
ThreadPool::~ThreadPool() { std::abort(); }
