#pragma once
// A list of what a function gives for each element of another one:
//
//     const QStringList names = mapped<QStringList>(tasks, &CloudFileBase::getname);
//     const Tasks known = gathered<Tasks>(ids, [](int id) { return cache().at(id); });  // without what is null or empty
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
