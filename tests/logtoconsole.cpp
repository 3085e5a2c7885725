// What the library had to say stands beside the failure that it explains.
#include "base/log.h"

[[maybe_unused]] static const bool isToldWhereToLog = (SpdlogBridge::getInstance().logToConsole(level::warning), true);
