#pragma once
// Tells companions about a new login. wiring/companionlogins.cpp installs the function that does it. This function runs
// on the thread that has logged in, and no lock is held.
#include <QString>
#include <functional>

#include "base/api.h"

enum class RequestLayer { Classic, Pds };

using LoginAnnouncer = std::function<void(RequestLayer layer, const QString& userName)>;
CLOUD_API void setLoginAnnouncer(LoginAnnouncer announcer);
CLOUD_API void announceLogin(RequestLayer layer, const QString& userName);
