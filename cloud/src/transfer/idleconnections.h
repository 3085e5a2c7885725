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
// Begins to open another connection to the server that `open` leads to, at the same address. Returns null if `open` has
// another origin, if there is a proxy, or after noteRefusal().
std::unique_ptr<Connection> openAnother(const Connection& open, const Origin& origin);
// A server or a firewall may allow only a few connections. Call this if one of openAnother() was never answered: then
// openAnother() opens none for a minute.
void noteRefusal();
int count();
void closeAll();                                   // also forgets noteRefusal()
void setKeepTime(std::chrono::milliseconds time);  // also for connections that are kept already

}  // namespace idleconnections
