#include "base/async/turns.h"

#include <QScopeGuard>
#include <algorithm>

#include "base/async/processend.h"

constexpr unsigned AnySize = 7, UpToSmall = 3;
constexpr int IdleMs = 60'000;
constexpr std::chrono::milliseconds PauseAfterThrow{1000};  // if memory ran out, some may be free again after this time
// Folders are transferred one after the other. A folder counts as done only after it has had no files for this time:
// more may be added when its sub-folders are made.
constexpr std::chrono::seconds TimeForMore{5};

Turns::Turns(const char* threads, Places places, KindOf kindOf, Work work)
    : m_kindOf(std::move(kindOf)),
      m_work(std::move(work)),
      m_places(places),
      m_threads(0, unsigned(places.all()), IdleMs, threads) {}

// ---- the line ----

// Returns the group in which a key waits. If a file that lies in a folder is put back in front, it waits in the group
// BackInFront, before all folders. In its folder's own group, it might have to wait until other folders are done.
qint64 Turns::groupOf(const Kind& kind, At at) {
    if (kind.isToOpen) return ToOpen;
    if (kind.folder == NoFolder) return Alone;
    return at == Front ? qint64(BackInFront) : Folders + kind.folder;
}

void Turns::put(const QStringList& keys, At at) {
    if (keys.isEmpty()) return;
    std::vector<Kind> kinds;
    for (const QString& key : keys) kinds.push_back(m_kindOf(key));
    {
        Lock lock(m_mutex);
        if (at == Front) m_front -= keys.size();
        qint64 place = at == Front ? m_front : m_back;
        for (int i = 0; i < keys.size(); ++i, ++place) {
            const Kind& kind = kinds[size_t(i)];
            const auto known = m_waiting.constFind(keys[i]);
            if (known != m_waiting.constEnd() && (known->kind.isToOpen || !kind.isToOpen)) continue;
            leave(keys[i]);
            const Place itsPlace{groupOf(kind, at), place};
            m_lines[sizeOf(kind)].emplace(itsPlace, keys[i]);
            m_waiting.insert(keys[i], {kind, itsPlace});
        }
        if (at == Back) m_back = place;
    }
    bell.ring();
    startWorker();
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
        m_lines = {};
        m_waiting.clear();
        m_folder = NoFolder;
    }
    bell.ring();
}

void Turns::leave(const QString& key) {
    const auto found = m_waiting.constFind(key);
    if (found == m_waiting.constEnd()) return;
    m_lines[sizeOf(found->kind)].erase(found->place);
    m_waiting.erase(found);
}

bool Turns::contains(const QString& key) const { return Lock(m_mutex), m_waiting.contains(key); }
int Turns::size() const { return Lock(m_mutex), m_waiting.size(); }
QStringList Turns::keys() const { return Lock(m_mutex), m_waiting.keys(); }

Turns::Next Turns::first(const Sizes& sizes, qint64 group, qint64 lastGroup) const {
    Next first = nullptr;
    for (size_t size = 0; size < m_lines.size(); ++size) {
        if (!sizes[size]) continue;
        const auto found = m_lines[size].lower_bound({group, std::numeric_limits<qint64>::min()});
        if (found == m_lines[size].end() || found->first.first > lastGroup) continue;
        if (!first || found->first < first->first) first = &*found;
    }
    return first;
}

Turns::Next Turns::nextInFolders(const Sizes& sizes) const {
    if (const Next back = first(sizes, BackInFront, BackInFront)) return back;
    if (const Next next = firstOf(m_folder, sizes)) return next;
    for (const Turn& turn : m_turns)
        if (const Next next = firstOf(turn.folder, sizes)) return next;
    return first(sizes, Folders, std::numeric_limits<qint64>::max());
}

Turns::Next Turns::next(const Sizes& sizes) const {
    const Next alone = first(sizes, ToOpen, Alone);
    if (alone && (alone->first.first == ToOpen || !m_isFoldersTurn)) return alone;
    const Next inFolder = nextInFolders(sizes);
    return inFolder ? inFolder : alone;
}

QString Turns::take(const Sizes& sizes, bool hasTurn) {
    const Next next = this->next(sizes);
    if (!next) return {};
    const QString key = next->second;
    const Kind kind = m_waiting[key].kind;
    const bool isAlone = kind.folder == NoFolder;
    // Single files and files in folders take turns. The turn changes only if files of both kinds could begin now.
    const bool isChosen = !kind.isToOpen && (isAlone ? nextInFolders(sizes) : first(sizes, Alone, Alone));
    if (isChosen) m_isFoldersTurn = isAlone;
    if (!isAlone) goOnWith(kind.folder);
    if (hasTurn) m_turns.push_back({key, sizeOf(kind), kind.folder});
    leave(key);
    return key;
}

void Turns::goOnWith(qint64 folder) {
    const auto now = std::chrono::steady_clock::now();
    const auto isOfFirst = [this](const Turn& turn) { return turn.folder == m_folder; };
    const bool isOver = !firstOf(m_folder, AnySize) && std::none_of(m_turns.begin(), m_turns.end(), isOfFirst) &&
                        now - m_folderSeen > TimeForMore;
    if (m_folder == NoFolder || isOver) m_folder = folder;
    if (m_folder == folder) m_folderSeen = now;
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

// ---- threads and places ----

Turns::Sizes Turns::sizesThatMay() const {
    if (int(m_turns.size()) >= m_places.all()) return {};
    Sizes sizes = AnySize;
    sizes[Large] = atWork(Large) < m_places.large;
    sizes[Gathering] = atWork(Gathering) < m_places.gathering;
    return sizes;
}

int Turns::atWork(Size size) const {
    return int(std::count_if(m_turns.begin(), m_turns.end(), [size](const Turn& turn) { return turn.size == size; }));
}

QString Turns::begin() {
    Lock lock(m_mutex);
    return takeTurn();
}

QString Turns::takeTurn() { return m_isStopped ? QString() : take(sizesThatMay(), true); }

void Turns::ended(const QString& key) {
    {
        Lock lock(m_mutex);
        const auto turn =
            std::find_if(m_turns.begin(), m_turns.end(), [&](const Turn& turn) { return turn.key == key; });
        if (turn->folder == m_folder) m_folderSeen = std::chrono::steady_clock::now();
        m_turns.erase(turn);
    }
    bell.ring();
}

void Turns::end(const QString& key) {
    ended(key);
    startWorker();
}

void Turns::startWorker() {
    {
        Lock lock(m_mutex);
        if (m_openers == 0 || !m_work || !next(sizesThatMay())) return;
    }
    if (m_threads.waitingCount() == 0) m_threads.enqueue([this] { work(); });  // otherwise a waiting job takes the key
}

void Turns::work() {
    const auto startOther = qScopeGuard([this] { startWorker(); });  // if m_work throws, a new job takes the other keys
    const auto next = [this] {
        Lock lock(m_mutex);
        return m_openers > 0 ? takeTurn() : QString();
    };
    for (QString key = next(); !key.isEmpty(); key = next()) {
        const auto end = qScopeGuard([&] { ended(key); });
        startWorker();
        try {
            m_work(key);
        } catch (...) {
            // m_work may have thrown before it took the task's run. Then the task still waits, so its key is put back.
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
    startWorker();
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
    startWorker();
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
