#pragma once
// Keeps open connections between two exchanges. Any thread can take one that leads to the server it needs. If nobody
// takes a connection for a while, it is closed, so none stays open after the last transfer.
#include <chrono>
#include <memory>

#include "connection.h"

namespace idleconnections {

constexpr int MaxKept = 64;  // if there are more, the one that was unused for longest is closed

std::unique_ptr<Connection> take(const Origin& origin);  // returns null if there is none
void give(std::unique_ptr<Connection> connection);       // closes it if it can't be used again
int count();
void closeAll();
void setKeepTime(std::chrono::milliseconds time);  // also for connections that are kept already

}  // namespace idleconnections
