#pragma once
// Keeps the machine awake while a façade's files are transferred.
#include <memory>
#include <mutex>

class KeepAwake;

namespace pages {

// As flags of the system: what is wanted lasts until the next call; the system and its display are needed.
constexpr int AllowSleep = int(0x80000000), PreventSleep = int(0x80000003);

void controlSleep(int flags, std::unique_ptr<KeepAwake>& request, std::mutex& lock);

}  // namespace pages
