#pragma once
// CLOUD_API marks what a host may use. It stands before the name of a class and before the return type of a function.
// Everything else is hidden in the shared library, so that a host may have classes with the same names.
//
// If a template like Singleton<T> is marked, T needs the mark, too. Otherwise the host and the library would each get a
// singleton of their own.
#define CLOUD_API __attribute__((visibility("default")))
