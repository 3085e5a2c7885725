// Prints the library's warnings between the results of the tests, where they explain failures.
#include "base/log.h"

[[maybe_unused]] static const bool isToldWhereToLog = (SpdlogBridge::getInstance().logToConsole(level::warning), true);
