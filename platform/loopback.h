#pragma once
// Tells whether a local connection leads to a trusted process: one of this user or of root. That has to be checked,
// because every user of the machine can use the ports of 127.0.0.1. Any thread may call these functions.
#include <QtGlobal>

namespace loopback {

// Both functions return whether the process at the other end of a connection belongs to this user or root. The two
// ports tell which connection is meant. isTrustedCaller() returns false if the caller has already closed its socket.
bool isTrustedCaller(quint16 ownPort, quint16 callersPort);
bool isTrustedListener(quint16 ownPort, quint16 listenersPort);

bool hasTrustedListener(quint16 port);  // whether a new connection would reach a trusted process

}  // namespace loopback
