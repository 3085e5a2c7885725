#pragma once
// The channel to the system service. This class also answers the questions that come from there.
//
// The channel's threads may call this object at any time. So it is never destroyed, and the channel's library is never
// unloaded. When the process begins to end, new questions get no answer. Answers that are under way are waited for,
// because they use objects that are destroyed with the process.
#include <condition_variable>
#include <mutex>

#include "accountblock.h"
#include "base/ipc/ipcchannel.h"

class ServiceChannel : public IRequestNotify {
public:
    static ServiceChannel& instance();

    IpcChannel* channel();  // loads the channel's library if necessary; null: there is none
    IpcChannel* make(CreateIpcInterface create);

    // Answers a question of the system service, also if there is no CServiceIpcManager.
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

    std::mutex m_mutex;  // held while the channel's library is loaded
    // Set by the channel's library in CreateIpcInterface(). The system service may ask questions even before that
    // function returns.
    IpcChannel* m_channel = nullptr;

    std::mutex m_answeringMutex;  // guards m_answering
    int m_answering = 0;          // number of questions that are being answered
    std::condition_variable m_hasAnswered;
};
