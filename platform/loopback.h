#pragma once
// Who is at the other end on this machine: ports of 127.0.0.1 are open to every user. Trusted are processes of this
// user and of root. Any thread may ask.
#include <QtGlobal>

namespace loopback {

// The other end of an open connection, by its two ports. Of a caller who has closed its end already nobody can tell
// any more whose it was: false.
bool isTrustedCaller(quint16 ownPort, quint16 callersPort);
bool isTrustedListener(quint16 ownPort, quint16 listenersPort);

bool hasTrustedListener(quint16 port);  // a new connection would reach one

}  // namespace loopback
