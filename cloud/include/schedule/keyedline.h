#pragma once
// Items in a line. Each may have a key, by which it is found wherever it stands, and belong to a group, whose
// first item is found as fast as that of the whole line. A key may stand in it more than once. No lock: its
// owner has one.
#include <QHash>
#include <QString>
#include <map>
#include <set>
#include <vector>

template <class T>
class KeyedLine {
public:
    void pushBack(T item, const QString& key, const QString& group = {}) {
        put(m_end++, {std::move(item), key, group});
    }
    void pushFront(T item, const QString& key, const QString& group = {}) {
        put(--m_begin, {std::move(item), key, group});
    }

    bool isEmpty() const { return m_items.empty(); }
    int size() const { return int(m_items.size()); }
    bool contains(const QString& key) const { return m_places.contains(key); }
    int sizeOf(const QString& group) const {
        const auto places = m_groups.constFind(group);
        return places == m_groups.constEnd() ? 0 : int(places->size());
    }
    template <class Test>
    const T* find(const Test& wanted) const {  // the first one; null: none
        for (const auto& [place, entry] : m_items)
            if (wanted(entry.item)) return &entry.item;
        return nullptr;
    }

    T takeFront() { return take(m_items.begin()); }
    // The first of these groups' items; false when they have none.
    bool takeFrontOf(std::initializer_list<QString> groups, T& item) {
        qint64 first = m_end;
        for (const QString& group : groups)
            if (const auto places = m_groups.constFind(group); places != m_groups.constEnd())
                first = std::min(first, *places->begin());
        if (first == m_end) return false;
        item = take(m_items.find(first));
        return true;
    }
    std::vector<T> takeAll(const QString& key) {  // in any order
        std::vector<T> taken;
        for (auto place = m_places.find(key); place != m_places.end() && place.key() == key;) {
            const auto at = m_items.find(*place);
            place = m_places.erase(place);
            taken.push_back(takeOut(at));
        }
        return taken;
    }
    template <class Test>
    std::vector<T> takeIf(const Test& wanted) {
        std::vector<T> taken;
        for (auto at = m_items.begin(); at != m_items.end();) {
            const auto next = std::next(at);
            if (wanted(at->second.item)) taken.push_back(take(at));
            at = next;
        }
        return taken;
    }
    template <class See>
    void forEach(const See& see) const {
        for (const auto& [place, entry] : m_items) see(entry.item);
    }
    void clear() { *this = {}; }

private:
    struct Entry {
        T item;
        QString key, group;
    };
    using Items = std::map<qint64, Entry>;

    void put(qint64 place, Entry entry) {
        if (!entry.key.isEmpty()) m_places.insert(entry.key, place);
        m_groups[entry.group].insert(place);
        m_items.emplace_hint(place < 0 ? m_items.begin() : m_items.end(), place, std::move(entry));
    }
    T take(typename Items::iterator at) {
        m_places.remove(at->second.key, at->first);
        return takeOut(at);
    }
    T takeOut(typename Items::iterator at) {  // its key has gone already
        const auto group = m_groups.find(at->second.group);
        group->erase(at->first);
        if (group->empty()) m_groups.erase(group);
        T item = std::move(at->second.item);
        m_items.erase(at);
        return item;
    }

    Items m_items;                         // by their places: they grow at the back and fall at the front
    QMultiHash<QString, qint64> m_places;  // by key
    QHash<QString, std::set<qint64>> m_groups;
    qint64 m_begin = 0, m_end = 0;
};
