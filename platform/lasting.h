#pragma once
// Returns an object that is created at its first use and never destroyed. So threads can still use it at the end of the
// process, when static objects have been destroyed. The function that returns the object is named in the angle
// brackets, so that each function has an object of its own:
//
//     Users& users() { return lasting<users>(); }
#include <type_traits>

template <auto Function>
auto& lasting() {
    static auto* const only = new std::remove_reference_t<std::invoke_result_t<decltype(Function)>>;
    return *only;
}
