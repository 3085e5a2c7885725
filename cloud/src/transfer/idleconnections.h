#pragma once
// Connections between two exchanges, kept for whichever thread next wants the same server. One that nobody
// wanted for a while is closed, so nothing stays open after the last transfer.
#include <chrono>
#include <memory>

#include "connection.h"

namespace idleconnections {

constexpr int MaxKept = 64;  // as many slices as one file may have under way

std::unique_ptr<Connection> take(const Origin& origin);  // null when there is none
void give(std::unique_ptr<Connection> connection);       // closes it when it isn't fit for another exchange
int count();
void closeAll();
void setKeepTime(std::chrono::milliseconds time);  // holds for those that are kept already, too

}  // namespace idleconnections
