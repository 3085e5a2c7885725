#pragma once
// What the classic API's XML requests have in common.
#include "net/request.h"

namespace classic {

constexpr char ContentPath[] = "/lanterixApp/devapp/IContent";

inline Request xmlRequest(const char* name, const char* path, Request::Login login) {
    return Request(name, path).body(Request::Body::Xml).envelope(Request::Envelope::ClassicXml).login(login);
}

}  // namespace classic
