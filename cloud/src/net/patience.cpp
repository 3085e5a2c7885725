#include "net/patience.h"

static thread_local const Patience* innermost = nullptr;

Patience::Patience(std::function<bool()> isStopped) : m_isStopped(std::move(isStopped)), m_outer(innermost) {
    innermost = this;
}
Patience::~Patience() { innermost = m_outer; }

const Patience* Patience::ofThread() { return innermost; }
