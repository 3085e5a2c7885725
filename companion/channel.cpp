// Stands in for the library "ipcmodule.dll", by which the host exchanges messages with the system service. The host
// loads it from the folder of its program. It passes messages on between the host and a companion. The first argument
// of start() is the companion's port.
#include <atomic>
#include <future>
#include <list>
#include <map>

#include "companion/remote.h"

// The program that loads this library has its own copy of these two interfaces. The functions must stand in the same
// order in both copies, because a virtual function is found by its position.
struct IRequestNotify {
    virtual void OnRequest(const std::string& requestId, const std::wstring& message) = 0;
};

struct IpcChannel {
    virtual void start(const std::string& first, const std::string& second) = 0;
    virtual bool isRunning() = 0;
    virtual bool RequestAndReply(const std::wstring& request, std::wstring& reply) = 0;
    virtual bool Response(const std::string& requestId, const std::wstring& message) = 0;
};

namespace {
constexpr int PatienceMs = 60000;

class Relay : public IpcChannel {
public:
    explicit Relay(IRequestNotify* notify) : notify(notify) {}

    void start(const std::string& companionPort, const std::string&) override {
        companion = QByteArray::fromStdString(companionPort).toUShort();
        companion::Remote(companion).tellHostPort(listener.port());
    }
    bool isRunning() override { return companion != 0; }

    bool RequestAndReply(const std::wstring& request, std::wstring& reply) override {
        const auto answer = wire::ask(companion, QString::fromStdWString(request).toUtf8(), PatienceMs);
        if (answer) reply = QString::fromUtf8(*answer).toStdWString();
        return answer.has_value();
    }

    bool Response(const std::string& requestId, const std::wstring& message) override {
        const std::lock_guard lock(mutex);
        const auto waiting = answers.find(requestId);
        if (waiting == answers.end()) return false;
        waiting->second.set_value(QString::fromStdWString(message).toUtf8());
        answers.erase(waiting);
        return true;
    }

private:
    void serve(const wire::Socket& socket) {
        const auto message = wire::receive(socket);
        if (!message) return;
        const std::string id = std::to_string(++latestId);
        std::future<QByteArray> answer;
        {
            const std::lock_guard lock(mutex);
            answer = answers[id].get_future();
        }
        notify->OnRequest(id, QString::fromUtf8(*message).toStdWString());
        if (answer.wait_for(std::chrono::milliseconds(PatienceMs)) == std::future_status::ready)
            wire::send(socket, answer.get());
    }

    IRequestNotify* const notify;
    std::atomic<quint16> companion{0};
    std::atomic<int> latestId{0};
    std::mutex mutex;                                         // guards `answers`
    std::map<std::string, std::promise<QByteArray>> answers;  // by id of the message that the host has to answer
    wire::Listener listener{[this](const wire::Socket& socket) { serve(socket); }};
};
}  // namespace

extern "C" __attribute__((visibility("default"))) void CreateIpcInterface(IpcChannel** channel,
                                                                          IRequestNotify* notify) {
    static std::list<Relay> relays;  // never removed, as the host may use them until the process ends
    *channel = &relays.emplace_back(notify);
}
