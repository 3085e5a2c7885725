#include "links/linkusers.h"

#include <condition_variable>
#include <set>

#include "platform/lasting.h"

namespace {
struct Users {
    std::mutex mutex;  // guards `links`
    std::condition_variable hasEnded;
    std::multiset<const void*> links;  // a link is in here once for each of its users
};
// Never destroyed: work in the background may still use links at the end of the process.
Users& users() { return lasting<users>(); }
}  // namespace

std::mutex& LinkUsers::mutex() { return users().mutex; }

void LinkUsers::note(const void* link) { users().links.insert(link); }

void LinkUsers::forget(const void* link) {
    {
        const std::lock_guard lock(users().mutex);
        users().links.erase(users().links.find(link));
    }
    users().hasEnded.notify_all();
}

void LinkUsers::await(const void* link) {
    std::unique_lock lock(users().mutex);
    users().hasEnded.wait(lock, [link] { return !users().links.count(link); });
}
