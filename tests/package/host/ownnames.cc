// Classes that are called like some inside the library; they must not meet. Their members don't end by
// themselves when somebody takes them for the others.
#include <cstdlib>
#include <string>

struct Request {
    Request(const char*, const char*);
    Request(const Request&);
    ~Request();
    std::string text;
};
Request::Request(const char*, const char*) { std::abort(); }
Request::Request(const Request&) { std::abort(); }
Request::~Request() { std::abort(); }

struct SqlQuery {
    virtual ~SqlQuery();
    virtual bool next();
};
SqlQuery::~SqlQuery() { std::abort(); }
bool SqlQuery::next() { std::abort(); }

// One that a host may use, too: the library keeps to its own all the same.
struct ThreadPool {
    ThreadPool(unsigned, unsigned, int, const char*);
    virtual ~ThreadPool();
};
ThreadPool::ThreadPool(unsigned, unsigned, int, const char*) { std::abort(); }
ThreadPool::~ThreadPool() { std::abort(); }
