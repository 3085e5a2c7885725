#pragma once
// Makes all random decisions of the soak test. The same seed gives the same decisions, whatever the library does.
#include <QtGlobal>
#include <random>

class Random {
public:
    explicit Random(quint64 seed) : m_source(seed) {}

    quint64 number() { return m_source(); }
    int below(int limit) { return int(number() % quint64(limit)); }
    int between(int first, int last) { return first + below(last - first + 1); }
    bool percent(int chance) { return below(100) < chance; }
    template <class List>
    const auto& of(const List& list) {
        return list[below(int(list.size()))];
    }

private:
    std::mt19937_64 m_source;
};
