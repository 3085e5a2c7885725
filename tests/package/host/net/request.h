#pragma once
// A header of the host with the same name as a header of the library.
constexpr bool isOfHost = true;
