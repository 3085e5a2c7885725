#pragma once
// Announces new logins to the companion programs. wiring/companionlogins.cpp installs the function that does it. This
// function runs on the thread that has logged in, and no lock is held. If none is installed, as in tests of single
// requests, the companions aren't told.
#include <QString>
#include <functional>

#include "base/api.h"

enum class RequestLayer { Classic, Pds };

using LoginAnnouncer = std::function<void(RequestLayer layer, const QString& userName)>;
CLOUD_API void setLoginAnnouncer(LoginAnnouncer announcer);
CLOUD_API void announceLogin(RequestLayer layer, const QString& userName);
