#pragma once
// Sends the login of the current account to the companion programs, which also need it. NetClient::login() calls
// tellCompanions() after each new login. The function returns at once.
#include "net/loginannouncer.h"

void tellCompanions(RequestLayer layer, const QString& account);

// Waits until all companions have received the login or can't be reached. Call it before a link to a companion is
// destroyed. Otherwise the background work could create the link again.
void awaitToldCompanions();
