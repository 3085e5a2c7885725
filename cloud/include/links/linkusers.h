#pragma once
// Work in the background holds the link that it uses. A host that destroys links doesn't know of such work, so their
// destructors wait for it; what a companion is being asked has been broken off by then.
#include <memory>
#include <mutex>

class LinkUsers {
public:
    template <class Link>
    static std::shared_ptr<Link> hold() {
        const std::lock_guard lock(mutex());  // nobody destroys it between the look-up and the note
        Link* const link = Link::instance();
        note(link);
        return {link, [](Link* used) { forget(used); }};
    }
    static void await(const void* link);

private:
    static std::mutex& mutex();
    static void note(const void* link);  // with the mutex held
    static void forget(const void* link);
};
