#pragma once
// Multiplies the limits for time and memory: with a sanitizer a process is slower and needs more memory.
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
constexpr int Slowdown = 5;
#else
constexpr int Slowdown = 1;
#endif
