#pragma once
// Sends an account's new login to the companion programs, which also need it. The library calls this after every login.
// It returns at once; the sending is done in the background.
#include "net/loginannouncer.h"

void tellCompanions(RequestLayer layer, const QString& account);

// Waits until all companions have received the login or can't be reached. Call it before a link to a companion is
// destroyed. Otherwise the background work could create the link again.
void awaitToldCompanions();
