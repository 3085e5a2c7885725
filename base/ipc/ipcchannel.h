#pragma once
// What the channel library to the system service offers, and what it wants. It is loaded while the process runs, so
// the order of the virtual members binds.
#include <string>

// Gets the service's requests, on threads of the channel.
class IRequestNotify {
public:
    virtual void OnRequest(const std::string& /*requestId*/, const std::wstring& /*message*/) {}
};

class IpcChannel {
public:
    virtual void start(const std::string& first, const std::string& second) = 0;
    virtual bool isRunning() = 0;
    virtual bool RequestAndReply(const std::wstring& request, std::wstring& reply) = 0;  // blocks; true: answered
    virtual bool Response(const std::string& requestId, const std::wstring& message) = 0;
};

// The export of the same name. Stores the channel, which nobody deletes, and keeps the receiver as long as it lives.
using CreateIpcInterface = void (*)(IpcChannel** channel, IRequestNotify* receiver);
