#pragma once

// Work on a whole list of tasks, a thousand at a time: in between others get at the book and the tables.
template <class List, class Step>
void inParts(const List& all, Step step) {
    constexpr int Part = 1000;
    for (int first = 0; first < all.size(); first += Part) step(all.mid(first, Part));
}
