#pragma once
// The programs beside the host work with the user's login: each gets a fresh one, and nobody waits for that. Called for
// every login once the library is loaded.
#include "net/loginannouncer.h"

void tellCompanions(RequestLayer layer, const QString& account);

// Until all who were to be told have heard it, or can't be reached. For whoever destroys a link: until then it is in use.
void awaitToldCompanions();
