#pragma once
// mapped() calls a function for each element of a list, and returns the results as a new list. gathered() does the
// same, but leaves out results that are null, empty or 0:
//
//     const QStringList names = mapped<QStringList>(tasks, &CloudFileBase::getname);
//     const Tasks known = gathered<Tasks>(ids, [](int id) { return cache().at(id); });
//
// takeIf() removes the elements for which a function returns true, and returns them. The order stays.
#include <algorithm>
#include <functional>

template <class List, class Elements, class Make>
List mapped(const Elements& elements, const Make& make) {
    List list;
    for (const auto& element : elements) list << std::invoke(make, element);
    return list;
}

template <class List, class Elements, class Make>
List gathered(const Elements& elements, const Make& make) {
    List list;
    for (const auto& element : elements)
        if (const auto made = std::invoke(make, element); !(made == std::decay_t<decltype(made)>())) list << made;
    return list;
}

template <class List, class Condition>
List takeIf(List& elements, const Condition& isMeant) {
    const auto taken = std::stable_partition(elements.begin(), elements.end(), std::not_fn(isMeant));
    const List result(taken, elements.end());
    elements.erase(taken, elements.end());
    return result;
}
