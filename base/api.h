#pragma once
// CLOUD_API marks what a host may use of the library: classes before their name, functions before their type.
// Everything else stays inside, so that a host may have a class of its own by any of those names. Also what a
// Singleton or another marked template is made of carries it, or host and library would each have their own.
#define CLOUD_API __attribute__((visibility("default")))
