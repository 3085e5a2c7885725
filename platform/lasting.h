#pragma once
// An object that is made at its first use and never destroyed: threads and jobs may use it after the statics have gone.
// Each belongs to the function that gives it:
//
//     Users& users() { return lasting<users>(); }
#include <type_traits>

template <auto Function>
auto& lasting() {
    static auto* const only = new std::remove_reference_t<std::invoke_result_t<decltype(Function)>>;
    return *only;
}
