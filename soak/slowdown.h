#pragma once
// How many times longer and larger things may be: a sanitizer makes a process slow and fat.
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
constexpr int Slowdown = 5;
#else
constexpr int Slowdown = 1;
#endif
