#pragma once
// Announces new logins to the companion programs. wiring/companionlogins.cpp installs the function that does it.
// Without this function, as in tests of single requests, nobody is told. It runs on the thread that logged in, without
// a lock.
#include <QString>
#include <functional>

#include "base/api.h"

enum class RequestLayer { Classic, Pds };

using LoginAnnouncer = std::function<void(RequestLayer layer, const QString& userName)>;
CLOUD_API void setLoginAnnouncer(LoginAnnouncer announcer);
CLOUD_API void announceLogin(RequestLayer layer, const QString& userName);
