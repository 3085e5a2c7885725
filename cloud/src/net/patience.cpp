#include "net/patience.h"

static thread_local const Patience* innermost = nullptr;

Patience::Patience(std::function<bool()> isStopped, Ends ends)
    : m_isStopped(std::move(isStopped)), m_ends(ends), m_outer(innermost) {
    innermost = this;
}
Patience::~Patience() { innermost = m_outer; }

const Patience* Patience::ofThread() { return innermost; }
