#pragma once
// Who hears of a fresh login: the companion processes, as the library is wired. A request that is tested by itself
// starts none. Called on the thread that logged in, without a lock.
#include <QString>
#include <functional>

#include "base/api.h"

enum class RequestLayer { Classic, Pds };

using LoginAnnouncer = std::function<void(RequestLayer layer, const QString& userName)>;
CLOUD_API void setLoginAnnouncer(LoginAnnouncer announcer);
CLOUD_API void announceLogin(RequestLayer layer, const QString& userName);
