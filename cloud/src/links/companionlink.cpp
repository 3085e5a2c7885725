#include "links/companionlink.h"

#include <QCoreApplication>
#include <map>
#include <mutex>

#include "base/async/processend.h"
#include "base/async/threadpool.h"
#include "base/ipc/syncsharememory.h"
#include "base/log.h"
#include "platform/loopback.h"
#include "platform/namedevent.h"

using std::chrono::milliseconds;
using std::chrono::steady_clock;

namespace {
std::atomic<qint64> lookEvery{CompanionLink::Pace().look.count()};
std::atomic<qint64> checkEvery{CompanionLink::Pace().check.count()};

// Returns the thread with this name for the links of one class. It belongs to the process, so it outlives its link, and
// the next link of the class uses it again.
ThreadPool* threadOf(const char* zone, const char* name) {
    static std::mutex mutex;
    static auto& threads = *new std::map<std::string, ThreadPool*>;
    const std::lock_guard lock(mutex);
    ThreadPool*& thread = threads[std::string(zone) + name];
    if (!thread) thread = &ThreadPool::ofProcess(0, 1, 0, name);
    return thread;
}
}  // namespace

void CompanionLink::setPace(const Pace& pace) {
    lookEvery = pace.look.count();
    checkEvery = pace.check.count();
}

CompanionLink::CompanionLink(const Facts& facts) : m_facts(facts) {
    connect(this, &CRpcManager::sigconnected, this, &CompanionLink::onconnected, Qt::DirectConnection);
    connect(this, &CRpcManager::sigProcessRequire, this, &CompanionLink::onProcessRequire, Qt::DirectConnection);
    connect(this, &CompanionLink::sigResponse, this, &CompanionLink::onResponse, Qt::DirectConnection);
}

CompanionLink::~CompanionLink() { close(); }

void CompanionLink::open() {
    const auto openMemory = [this](const char* name) {
        auto* const memory = new syncShareMemory(name, this);
        memory->initSharedMemory();
        return memory;
    };
    m_selfPortMemory = openMemory(m_facts.ownPort);
    m_peerPortMemory = openMemory(m_facts.peerPort);
    m_transferInfoMemory = openMemory(m_facts.transferInfo);
    m_ready = std::make_shared<NamedEvent>(m_facts.readyEvent);
    m_keeper = threadOf(m_facts.zone, "keeper");
    m_news = threadOf(m_facts.zone, "news");
    ProcessEnd::atEnd(ProcessEnd::StopWork, [event = std::weak_ptr<NamedEvent>(m_ready)] {
        if (const auto ready = event.lock()) ready->interrupt();
    });
    connect(
        this, &CompanionLink::sigEventNotifier, this, [this] { connectStep(); }, Qt::DirectConnection);
    openListener();
    m_keeper->enqueue([this] { keep(); });
}

void CompanionLink::close() {
    m_isClosed = true;
    if (m_ready) m_ready->interrupt();
    closeLink();
    if (m_keeper) m_keeper->waitForIdle();
    if (m_news) m_news->waitForIdle();
}

bool CompanionLink::isClosing() const {
    return m_isClosed || QCoreApplication::closingDown() || ProcessEnd::hasBegun();
}

SpdlogStream CompanionLink::logLine(level::Level lineLevel, const char* member, const char* file, int line) const {
    SpdlogStream text = SpdlogBridge::getInstance().stream(lineLevel).at(file, line);
    text << m_facts.zone << "::" << member;
    return text;
}

void CompanionLink::onconnected(QString address, ushort port) {
    if (m_selfPortMemory) m_selfPortMemory->writeMemory(QString::number(port));
    logLine(level::warning, "onconnected")
        << " Quelby.exe server started, ip address =" << address << ", port =" << port;
}

void CompanionLink::keep() {
    qint64 patience = 0;  // look at once: a companion that runs already doesn't signal again
    while (true) {
        switch (m_ready->wait(int(patience))) {
            case NamedEvent::Wait::Signalled: emit sigEventNotifier(); break;
            case NamedEvent::Wait::TimedOut: look(); break;
            case NamedEvent::Wait::Interrupted: return;
            case NamedEvent::Wait::Broken:
                logLine(level::warning, "keep") << " Event " << m_facts.readyEvent << " error, exit thread";
                return;
        }
        m_hasLooked = true;
        patience = lookEvery;
    }
}

void CompanionLink::connectStep() {
    m_metPort = publishedPeerPort();
    setConnectAddress("127.0.0.1");
    setConnectPort(m_metPort);
    logLine(level::info, "connectStep") << " a companion has started, port = " << m_metPort;
    m_owesLogin = true;
    // Set this before meetPeer() reads the account. Otherwise the companion could miss a login that is renewed in
    // between: only companions with hasMetPeer() are told of that.
    m_hasMetPeer = true;
    meetPeer();
    m_lastCheck = steady_clock::now();
}

void CompanionLink::look() {
    if (isClosing()) return;
    if (!listeningPort()) openListener();
    checkSelfOnline();
    publishPortAgain();

    const quint16 port = publishedPeerPort();
    const bool isDue = steady_clock::now() - m_lastCheck >= milliseconds(checkEvery);
    if (!isDue && (port == m_metPort || port == m_triedPort)) return;
    m_lastCheck = steady_clock::now();
    if (port != m_metPort && isUnmetCompanionAt(port))
        emit sigEventNotifier();
    else if (m_hasMetPeer)
        check();
}

void CompanionLink::check() {
    const bool isOnline = checkOnline() == 0;
    checkPeer(isOnline);
    if (isOnline) repeatLogout();
    if (isOnline && m_owesLogin.exchange(false)) greetPeer();
}

// Publishes this process's port again if nobody listens at the published one any more: companions would reach nobody.
// That happens if another host has replaced the port by its own and has ended since.
void CompanionLink::publishPortAgain() {
    QString published;
    m_selfPortMemory->readMemory(published);
    const ushort own = listeningPort();
    if (own && published.toUShort() != own && !loopback::hasTrustedListener(published.toUShort()))
        m_selfPortMemory->writeMemory(QString::number(own));
}

// Returns whether a companion answers at this published port, to which the link isn't connected yet. Links have to look
// for companions because the event that a companion signals at its start wakes only one process.
bool CompanionLink::isUnmetCompanionAt(quint16 port) {
    m_triedPort = port;
    if (!loopback::hasTrustedListener(port)) return false;
    setConnectAddress("127.0.0.1");
    setConnectPort(port);
    const bool isThere = checkOnline() == 0;
    if (!isThere) setConnectPort(m_metPort);
    return isThere;
}

quint16 CompanionLink::publishedPeerPort() {
    QString port;
    m_peerPortMemory->readMemory(port);
    return port.toUShort();
}
