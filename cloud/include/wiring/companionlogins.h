#pragma once
// Sends the login of the current account to the companion programs, which also need it. NetClient::login() calls
// tellCompanions() after each new login. The function only starts jobs in the background.
#include "net/loginannouncer.h"

void tellCompanions(RequestLayer layer, const QString& account);

// Waits until all companions have received the login or can't be reached. Call it before a link to a companion is
// destroyed. Otherwise such a job could create the link again.
void awaitToldCompanions();
