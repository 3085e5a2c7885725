#include "base/async/turns.h"

#include <QScopeGuard>
#include <algorithm>

constexpr int IdleMs = 60'000;

Turns::Turns(const char* threads, Places places, KindOf kindOf, Work work)
    : m_kindOf(std::move(kindOf)),
      m_work(std::move(work)),
      m_places(places),
      m_threads(0, unsigned(places.all()), IdleMs, threads) {}

// ---- the line ----

void Turns::put(const QStringList& keys, At at) {
    if (keys.isEmpty()) return;
    std::vector<Kind> kinds;
    for (const QString& key : keys) kinds.push_back(m_kindOf(key));
    {
        Lock lock(m_mutex);
        if (at == Front) m_front -= keys.size();
        qint64 place = at == Front ? m_front : m_back;
        for (int i = 0; i < keys.size(); ++i, ++place) {
            if (m_waiting.contains(keys[i])) continue;
            const Kind& kind = kinds[size_t(i)];
            Folder& folder = m_folders[kind.folder];
            (kind.isLarge ? folder.large : folder.small).emplace(place, keys[i]);
            m_waiting.insert(keys[i], {kind, place});
        }
        if (at == Back) m_back = place;
    }
    bell.ring();
    callThread();
}

void Turns::remove(const QStringList& keys) {
    {
        Lock lock(m_mutex);
        for (const QString& key : keys) leave(key);
    }
    bell.ring();
}

void Turns::clear() {
    {
        Lock lock(m_mutex);
        m_folders.clear();
        m_waiting.clear();
    }
    bell.ring();
}

void Turns::leave(const QString& key) {
    const auto found = m_waiting.constFind(key);
    if (found == m_waiting.constEnd()) return;
    const auto folder = m_folders.find(found->kind.folder);
    (found->kind.isLarge ? folder->second.large : folder->second.small).erase(found->place);
    if (folder->second.small.empty() && folder->second.large.empty()) m_folders.erase(folder);
    m_waiting.erase(found);
}

bool Turns::contains(const QString& key) const { return Lock(m_mutex), m_waiting.contains(key); }
int Turns::size() const { return Lock(m_mutex), m_waiting.size(); }
QStringList Turns::keys() const { return Lock(m_mutex), m_waiting.keys(); }

const QString* Turns::next(Sizes sizes) const {
    const auto first = [sizes](const Folder& folder) {
        const Line &small = folder.small, &large = folder.large;
        if (sizes == Sizes::Small || large.empty()) return small.empty() ? nullptr : &*small.begin();
        return small.empty() || large.begin()->first < small.begin()->first ? &*large.begin() : &*small.begin();
    };
    const Line::value_type* next = nullptr;
    for (const auto& [number, folder] : m_folders) {
        const auto* const candidate = first(folder);
        if (!candidate) continue;
        if (!next || candidate->first < next->first) next = candidate;
        if (number != NoFolder) break;
    }
    return next ? &next->second : nullptr;
}

QString Turns::take(Sizes sizes) {
    const QString* const first = next(sizes);
    if (!first) return {};
    const QString key = *first;
    leave(key);
    return key;
}

QStringList Turns::takeSmall(int most) {
    QStringList taken;
    Lock lock(m_mutex);
    for (QString key; taken.size() < most && !(key = take(Sizes::Small)).isEmpty();) taken << key;
    return taken;
}

QString Turns::takeNow() { return Lock(m_mutex), take(Sizes::All); }

QString Turns::take() {
    QString key;
    bell.await([&] {
        Lock lock(m_mutex);
        return m_isStopped || !(key = take(Sizes::All)).isEmpty();
    });
    return key;
}

// ---- who works ----

const QString* Turns::nextThatMay() const {
    if (int(m_turns.size()) >= m_places.all()) return nullptr;
    return next(large() < m_places.large ? Sizes::All : Sizes::Small);
}

int Turns::large() const {
    return int(std::count_if(m_turns.begin(), m_turns.end(), [](const Turn& turn) { return turn.isLarge; }));
}

QString Turns::begin() {
    Lock lock(m_mutex);
    return takeTurn();
}

QString Turns::takeTurn() {
    const QString* const next = m_isStopped ? nullptr : nextThatMay();
    if (!next) return {};
    const QString key = *next;
    m_turns.push_back({key, m_waiting[key].kind.isLarge});
    leave(key);
    return key;
}

void Turns::ended(const QString& key) {
    {
        Lock lock(m_mutex);
        m_turns.erase(std::find_if(m_turns.begin(), m_turns.end(), [&](const Turn& turn) { return turn.key == key; }));
    }
    bell.ring();
}

void Turns::end(const QString& key) {
    ended(key);
    callThread();
}

void Turns::callThread() {
    {
        Lock lock(m_mutex);
        if (m_isCalled || m_openers == 0 || !m_work || !nextThatMay()) return;
        m_isCalled = true;
    }
    m_threads.enqueue([this] { work(); });
}

void Turns::work() {
    const auto callOther = qScopeGuard([this] { callThread(); });  // after a throw there may be more
    const auto next = [this](bool isCalled) {
        Lock lock(m_mutex);
        if (isCalled) m_isCalled = false;
        return m_openers > 0 ? takeTurn() : QString();
    };
    for (QString key = next(true); !key.isEmpty(); key = next(false)) {
        const auto end = qScopeGuard([&] { ended(key); });
        callThread();
        m_work(key);
    }
}

void Turns::open() {
    {
        Lock lock(m_mutex);
        ++m_openers;
    }
    callThread();
}
void Turns::close() {
    Lock lock(m_mutex);
    --m_openers;
}

Turns::Places Turns::places() const { return Lock(m_mutex), m_places; }
void Turns::setPlaces(Places places) {
    {
        Lock lock(m_mutex);
        m_places = places;
    }
    m_threads.setMaxThreads(places.all());
    bell.ring();
    callThread();
}

QStringList Turns::inWork() const {
    Lock lock(m_mutex);
    QStringList keys;
    for (const Turn& turn : m_turns) keys << turn.key;
    return keys;
}
int Turns::largeInWork() const { return Lock(m_mutex), large(); }

bool Turns::stop(std::chrono::milliseconds limit) {
    {
        Lock lock(m_mutex);
        m_isStopped = true;
    }
    bell.ring();
    return m_threads.stop(limit);
}
