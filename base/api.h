#pragma once
// CLOUD_API marks what a host may use. It stands before the name of a class and before the return type of a function.
// Everything else is hidden in the shared library, so that a host may have classes with the same names.
//
// If a template like Singleton<T> is marked, T needs the mark, too. Otherwise the host and the library would each get a
// singleton of their own.
#define CLOUD_API __attribute__((visibility("default")))

// Common words such as Request belong to hosts. So the library's classes with such names are in this namespace, and
// installed headers write cloudcore::Request. The library's own sources needn't: CMake defines CLOUD_INSIDE for them.
namespace cloudcore {}
#ifdef CLOUD_INSIDE
using namespace cloudcore;
#endif
