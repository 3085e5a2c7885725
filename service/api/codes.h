#pragma once
// The result codes that the service answers with, each number once.

namespace cloudservice::code {

constexpr char Success[] = "0000";

// Login
constexpr char WrongLogin[] = "1010001";
constexpr char AccountLocked[] = "1010002";

// The JSON interfaces
constexpr char BadRequest[] = "04000400";
constexpr char TokenInvalid[] = "05050006";

// The XML interfaces
constexpr char ClassicBadRequest[] = "200000400";
constexpr char ClassicTokenInvalid[] = "200000413";

}  // namespace cloudservice::code
