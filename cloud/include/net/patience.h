#pragma once
// Work in the background has time; a person in front of a page has not. While one of these lives, each request of its thread
// that may be repeated (Request::repeatable) gets three tries, a second apart, until the work is stopped. So whoever does such
// work asks once, and repeats nothing itself.
#include <functional>

#include "base/api.h"

class CLOUD_API Patience {
public:
    static constexpr int Tries = 3, PauseMs = 1000;

    explicit Patience(std::function<bool()> isStopped);
    ~Patience();
    Patience(const Patience&) = delete;
    Patience& operator=(const Patience&) = delete;

    static const Patience* ofThread();  // the innermost; null: nobody waits in the background
    bool isOver() const { return m_isStopped() || (m_outer && m_outer->isOver()); }

private:
    const std::function<bool()> m_isStopped;
    const Patience* const m_outer;
};
