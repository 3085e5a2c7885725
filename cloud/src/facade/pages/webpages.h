#pragma once
// Web pages of the service, which the browser opens already signed in. Asking for their addresses and opening them
// works in the background: neither the service nor the browser holds up the page that asked. The host hears when the
// browser takes no page.
#include <functional>

#include "base/records/cloudfilebase.h"

class ClassicManager;

namespace pages {

using AskForAddress = std::function<int(QString& url)>;
using AddressOf = int (ClassicManager::*)(CloudFileBasePtr node, QString& url);

struct Jump {
    AskForAddress ask;
    QString target = {};  // a page behind the login, whose address ends where this one begins
    std::function<void(int code)> whenRefused = {};
    const char* whenEmpty = nullptr;  // for the log
};
void jumpTo(const Jump& jump);

// These two give 0 when something is being opened, else 1.
int openBehindLogin(ClassicManager& manager, const QString& url, int userId);
int openWebSite(const QString& url);

}  // namespace pages
