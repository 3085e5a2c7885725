#pragma once
// Makes the service misbehave, in a way that is chosen at random.
#include "random.h"
#include "service/cloud.h"

struct TroubleKind {
    const char* name;
    void (*make)(Cloud& service, Random& random);
    bool makesCopies = false;  // the service may carry out a request twice, also after the library has repeated it
};
const TroubleKind& makeTrouble(Cloud& service, Random& random);
