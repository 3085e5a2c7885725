#pragma once
// The channel to the system service, and what the service asks. The channel's threads may call at any time, so this
// lives as long as the process, and the channel's library is never unloaded. Once the end of the process has begun
// nothing is answered any more, and what is being answered then is waited for: it uses what goes with the process.
#include <condition_variable>
#include <mutex>

#include "accountblock.h"
#include "base/ipc/ipcchannel.h"

class ServiceChannel : public IRequestNotify {
public:
    static ServiceChannel& instance();

    IpcChannel* channel();  // loads it at first; null: there is none
    IpcChannel* make(CreateIpcInterface create);

    // Answers the service: what it asks needs nothing but the account.
    void OnRequest(const std::string& requestId, const std::wstring& message) override;

private:
    struct Request;
    using Handler = void (ServiceChannel::*)(const Request&);

    void onIpcNewChannel(const Request& request);
    void onIpcGetMessage(const Request& request);
    void onIpcGetDiskinfo(const Request& request);
    void onIpcCheckOnline(const Request& request) { succeed(request); }
    void onIpcUpdateToken(const Request& request);
    void onIpcNotifyH5Refresh(const Request& request);

    void succeed(const Request& request, const JsonMembers& var = {});
    void fail(const Request& request, const QString& errorCode, const QString& summary);
    void respond(const std::string& requestId, const QByteArray& reply);

    void answer(const std::string& requestId, const std::wstring& message);
    void awaitAnswers();

    std::mutex m_mutex;  // held while the library is loaded
    // Where the library stores it. From then on the service may ask, also before the library has returned.
    IpcChannel* m_channel = nullptr;

    std::mutex m_answeringMutex;  // guards the next
    int m_answering = 0;          // requests
    std::condition_variable m_hasAnswered;
};
