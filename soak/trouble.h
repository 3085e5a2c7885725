#pragma once
// Makes the service misbehave at random.
#include "random.h"
#include "service/cloud.h"

struct TroubleKind {
    const char* name;
    void (*make)(Cloud& service, Random& random);
    bool makesCopies = false;  // the service may do the work of a request twice
};
const TroubleKind& makeTrouble(Cloud& service, Random& random);
