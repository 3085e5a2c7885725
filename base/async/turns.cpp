#include "base/async/turns.h"

#include <QScopeGuard>
#include <algorithm>

#include "base/async/processend.h"

constexpr unsigned AnySize = 7, UpToSmall = 3;
constexpr int IdleMs = 60'000;
constexpr std::chrono::milliseconds PauseAfterThrow{1000};  // there may be memory again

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
            m_folders[kind.folder][sizeOf(kind)].emplace(place, keys[i]);
            m_waiting.insert(keys[i], {kind, place});
            m_largeWaiting += kind.isLarge;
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
        m_largeWaiting = 0;
    }
    bell.ring();
}

void Turns::leave(const QString& key) {
    const auto found = m_waiting.constFind(key);
    if (found == m_waiting.constEnd()) return;
    const auto folder = m_folders.find(found->kind.folder);
    folder->second[sizeOf(found->kind)].erase(found->place);
    if (folder->second == Folder()) m_folders.erase(folder);
    m_largeWaiting -= found->kind.isLarge;
    m_waiting.erase(found);
}

bool Turns::contains(const QString& key) const { return Lock(m_mutex), m_waiting.contains(key); }
int Turns::size() const { return Lock(m_mutex), m_waiting.size(); }
Turns::Places Turns::waiting() const {
    Lock lock(m_mutex);
    return {m_largeWaiting, m_waiting.size() - m_largeWaiting};
}
QStringList Turns::keys() const { return Lock(m_mutex), m_waiting.keys(); }

const QString* Turns::next(const Sizes& sizes) const {
    const Line::value_type* next = nullptr;
    for (const auto& [number, folder] : m_folders) {
        bool hasAny = false;
        for (size_t size = 0; size < folder.size(); ++size) {
            if (!sizes[size] || folder[size].empty()) continue;
            hasAny = true;
            if (!next || folder[size].begin()->first < next->first) next = &*folder[size].begin();
        }
        if (hasAny && number != NoFolder) break;
    }
    return next ? &next->second : nullptr;
}

QString Turns::take(const Sizes& sizes) {
    const QString* const first = next(sizes);
    if (!first) return {};
    const QString key = *first;
    leave(key);
    return key;
}

QStringList Turns::takeSmall(int most) {
    QStringList taken;
    Lock lock(m_mutex);
    for (QString key; taken.size() < most && !(key = take(UpToSmall)).isEmpty();) taken << key;
    return taken;
}

QString Turns::takeNow() { return Lock(m_mutex), take(AnySize); }

QString Turns::take() {
    QString key;
    bell.await([&] {
        Lock lock(m_mutex);
        return m_isStopped || !(key = take(AnySize)).isEmpty();
    });
    return key;
}

// ---- who works ----

const QString* Turns::nextThatMay() const {
    if (int(m_turns.size()) >= m_places.all()) return nullptr;
    Sizes sizes = AnySize;
    sizes[Large] = atWork(Large) < m_places.large;
    sizes[Gathering] = atWork(Gathering) < m_places.gathering;
    return next(sizes);
}

int Turns::atWork(Size size) const {
    return int(std::count_if(m_turns.begin(), m_turns.end(), [size](const Turn& turn) { return turn.size == size; }));
}

QString Turns::begin() {
    Lock lock(m_mutex);
    return takeTurn();
}

QString Turns::takeTurn() {
    const QString* const next = m_isStopped ? nullptr : nextThatMay();
    if (!next) return {};
    const QString key = *next;
    m_turns.push_back({key, sizeOf(m_waiting[key].kind)});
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
        if (m_openers == 0 || !m_work || !nextThatMay()) return;
    }
    if (m_threads.waitingCount() == 0) m_threads.enqueue([this] { work(); });  // else one is on its way
}

void Turns::work() {
    const auto callOther = qScopeGuard([this] { callThread(); });  // after a throw there may be more
    const auto next = [this] {
        Lock lock(m_mutex);
        return m_openers > 0 ? takeTurn() : QString();
    };
    for (QString key = next(); !key.isEmpty(); key = next()) {
        const auto end = qScopeGuard([&] { ended(key); });
        callThread();
        try {
            m_work(key);
        } catch (...) {  // maybe before it was in anybody's hands
            ProcessEnd::sleep(PauseAfterThrow);
            put({key});
            throw;
        }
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
Turns::Places Turns::atWork() const {
    Lock lock(m_mutex);
    const int large = atWork(Large);
    return {large, int(m_turns.size()) - large};
}

bool Turns::stop(std::chrono::milliseconds limit) {
    {
        Lock lock(m_mutex);
        m_isStopped = true;
    }
    bell.ring();
    return m_threads.stop(limit);
}
