/*
 * Cloud file queries go through one process-wide reader, with a default that supports nothing
 * until install() is called.
 */
#include "platform/placeholders.h"

#include <atomic>

static std::atomic<const Placeholders*> installed{nullptr};

bool Placeholders::State::isContentMissing() const {
    // The default read() also leaves bytesOnDisk at 0, but its error 376 makes this false.
    return error == None && (pin == Unspecified || pin == Unpinned) && bytesOnDisk == 0;
}

const Placeholders& Placeholders::current() {
    static const Placeholders none;
    // Read once, so a concurrent install(nullptr) can't slip in between check and use.
    const Placeholders* const reader = installed;
    return reader ? *reader : none;
}
// Only the pointer is kept, so the reader must outlive its use.
void Placeholders::install(const Placeholders* reader) { installed = reader; }

bool mountIsSupport() { return Placeholders::current().areSupported(); }
bool IsCloudFile(const QString& path) {
    return mountIsSupport() && Placeholders::current().read(path).isContentMissing();
}
