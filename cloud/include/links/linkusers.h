#pragma once
// Keeps a link alive while work in the background uses it. The host may destroy a link, but doesn't know of such work.
// So the destructors of these links call await(), which returns when nobody uses the link any more. A CompanionLink
// first breaks off its commands, so that this doesn't take long.
#include <memory>
#include <mutex>

class LinkUsers {
public:
    template <class Link>
    static std::shared_ptr<Link> hold() {
        const std::lock_guard lock(mutex());  // so that the link isn't destroyed before it is noted
        Link* const link = Link::instance();
        note(link);
        return {link, [](Link* used) { forget(used); }};
    }
    static void await(const void* link);

private:
    static std::mutex& mutex();
    static void note(const void* link);  // the caller holds mutex()
    static void forget(const void* link);
};
