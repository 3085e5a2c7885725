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
    explicit Relay(IRequestNotify* notify) : m_notify(notify) {}

    void start(const std::string& companionPort, const std::string&) override {
        m_companion = QByteArray::fromStdString(companionPort).toUShort();
        companion::Remote(m_companion).tellHostPort(m_listener.port());
    }
    bool isRunning() override { return m_companion != 0; }

    bool RequestAndReply(const std::wstring& request, std::wstring& reply) override {
        const auto answer = wire::ask(m_companion, QString::fromStdWString(request).toUtf8(), PatienceMs);
        if (answer) reply = QString::fromUtf8(*answer).toStdWString();
        return answer.has_value();
    }

    bool Response(const std::string& requestId, const std::wstring& message) override {
        const std::lock_guard lock(m_mutex);
        const auto waiting = m_answers.find(requestId);
        if (waiting == m_answers.end()) return false;
        waiting->second.set_value(QString::fromStdWString(message).toUtf8());
        m_answers.erase(waiting);
        return true;
    }

private:
    void serve(const wire::Socket& socket) {
        const auto message = wire::receive(socket);
        if (!message) return;
        const std::string id = std::to_string(++m_latestId);
        std::future<QByteArray> answer;
        {
            const std::lock_guard lock(m_mutex);
            answer = m_answers[id].get_future();
        }
        m_notify->OnRequest(id, QString::fromUtf8(*message).toStdWString());
        if (answer.wait_for(std::chrono::milliseconds(PatienceMs)) == std::future_status::ready)
            wire::send(socket, answer.get());
    }

    IRequestNotify* const m_notify;
    std::atomic<quint16> m_companion{0};
    std::atomic<int> m_latestId{0};
    std::mutex m_mutex;                                         // guards m_answers
    std::map<std::string, std::promise<QByteArray>> m_answers;  // by id of the message that the host has to answer
    wire::Listener m_listener{[this](const wire::Socket& socket) { serve(socket); }};
};
}  // namespace

extern "C" __attribute__((visibility("default"))) void CreateIpcInterface(IpcChannel** channel,
                                                                          IRequestNotify* notify) {
    static std::list<Relay> relays;  // never removed, as the host may use them until the process ends
    *channel = &relays.emplace_back(notify);
}
