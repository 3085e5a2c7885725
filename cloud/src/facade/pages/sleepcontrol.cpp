/*
 * Creates or drops the caller's one KeepAwake object as the flags demand, while holding the
 * caller's mutex.
 */
#include "sleepcontrol.h"

#include "base/log.h"
#include "platform/keepawake.h"

void pages::controlSleep(int flags, std::unique_ptr<KeepAwake>& request, std::mutex& mutex) {
    std::lock_guard<std::mutex> lock(mutex);
    // Both bits of the lower part have to be set, too, since AllowSleep shares the top bit with
    // PreventSleep.
    const bool isPrevented = (flags & PreventSleep) == PreventSleep;
    if (isPrevented && !request) {
        auto fresh = std::make_unique<KeepAwake>("Files are being transferred");
        // An object that holds nothing isn't stored, so the next call tries again.
        if (!fresh->isHeld()) {
            CLOUD_LOG_BAR(level::critical, "CLOUD", "Upload") << " the system doesn't let itself be kept awake";
            return;
        }
        request = std::move(fresh);
        CLOUD_LOG_PLAIN(level::info) << " handleSleepControl: PowerSetRequest -> PREVENT SLEEP";
    } else if (!isPrevented && (flags & AllowSleep) && request) {
        request.reset();
        CLOUD_LOG_PLAIN(level::info) << "handleSleepControl: PowerClearRequest -> ALLOW SLEEP";
    }
}
