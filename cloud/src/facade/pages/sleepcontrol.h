#pragma once
// Keeps the machine awake while a façade's files are transferred.
#include <memory>
#include <mutex>

class KeepAwake;

namespace pages {

// Bits: 0x80000000 means that the setting lasts until the next call, 1 keeps the computer awake, and 2 its display.
constexpr int AllowSleep = int(0x80000000), PreventSleep = int(0x80000003);

void controlSleep(int flags, std::unique_ptr<KeepAwake>& request, std::mutex& lock);

}  // namespace pages
