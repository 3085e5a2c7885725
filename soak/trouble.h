#pragma once
// What the service does to its clients, chosen at random.
#include "random.h"
#include "service/cloud.h"

struct TroubleKind {
    const char* name;
    void (*make)(Cloud& service, Random& random);
    bool makesCopies = false;  // requests are carried out once more, or when they have been asked again
};
const TroubleKind& makeTrouble(Cloud& service, Random& random);
