#pragma once
// The programs beside the host work with the user's login: each gets a fresh one, and nobody waits for that. Called for
// every login once the library is loaded.
#include "net/loginannouncer.h"

void tellCompanions(RequestLayer layer, const QString& account);

// Until all who were to be told have heard it, or can't be reached. Whoever destroys a link before that may find it made
// anew.
void awaitToldCompanions();
