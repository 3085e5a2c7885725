#pragma once
// The interface to the channel library, which exchanges messages with the system service. That library is loaded at run
// time and relies on the order of the virtual functions: never change it.
#include <string>

// Receives the requests that the system service sends, on threads of the channel library.
class IRequestNotify {
public:
    virtual void OnRequest(const std::string& /*requestId*/, const std::wstring& /*message*/) {}
};

class IpcChannel {
public:
    virtual void start(const std::string& first, const std::string& second) = 0;
    virtual bool isRunning() = 0;
    virtual bool RequestAndReply(const std::wstring& request, std::wstring& reply) = 0;  // waits; true if a reply came
    virtual bool Response(const std::string& requestId, const std::wstring& message) = 0;
};

// The type of the function CreateIpcInterface(), which the channel library exports. The function creates a channel to
// the system service and stores it in `*channel`. The channel is never deleted, and uses the receiver as long as it
// lives.
using CreateIpcInterface = void (*)(IpcChannel** channel, IRequestNotify* receiver);
