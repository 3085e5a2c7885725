#pragma once
// What the service does to its clients, chosen at random.
#include "random.h"
#include "service/cloud.h"

QString makeTrouble(Cloud& service, Random& random);  // what it was
