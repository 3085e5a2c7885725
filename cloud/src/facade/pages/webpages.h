#pragma once
// Opens web pages in the browser. As that may take long, it is done in the background. If the browser can't be opened,
// the host gets EventPageNotOpened.
#include <functional>

#include "base/records/cloudfilebase.h"

class ClassicManager;

namespace pages {

using AskForAddress = std::function<int(QString& url)>;
using AddressOf = int (ClassicManager::*)(CloudFileBasePtr node, QString& url);

struct Jump {
    AskForAddress ask;
    QString target = {};  // the page to open; appended to the address from ask(), which logs the user in
    std::function<void(int code)> whenRefused = {};
    const char* whenEmpty = nullptr;  // logged if ask() returns no address
};
// Gets the address by Jump::ask and opens the page, both in the background.
void jumpTo(const Jump& jump);

// Both return 0 if a page is being opened, else 1. openBehindLogin() waits until the service has told the address for
// the login.
int openBehindLogin(ClassicManager& manager, const QString& url, int userId);
int openWebSite(const QString& url);

}  // namespace pages
