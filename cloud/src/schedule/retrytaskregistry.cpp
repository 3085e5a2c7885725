/*
 * Creates the shared registry on first use, which C++ guarantees to happen once even with several
 * threads.
 */
#include "schedule/retrytaskregistry.h"

RetryTaskRegistry& RetryTaskRegistry::instance() {
    static RetryTaskRegistry registry;
    return registry;
}
