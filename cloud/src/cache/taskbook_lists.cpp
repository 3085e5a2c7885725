// The functions of the task book for lists and limits.
#include <algorithm>

#include "base/mapped.h"
#include "base/steadyms.h"
#include "bookcore.h"
#include "cache/taskrun.h"
#include "cache/taskspeeds.h"

using Kind = FolderStatsCounter::Kind;

// Adds up the tally of the family that `root` leads, and returns empty sums if there is no such
// family. Stopped tasks don't count towards `size` and `done`, so progress isn't held back by
// them: with sizes of 100 in all, 30 of them stopped, `size` is 70. They are still reported, in
// `stoppedFiles`.
TaskBook::Sums TaskBook::sumsBelow(const QString& root) const {
    std::lock_guard lock(m_core->mutex);
    const Family* family = m_core->families.value(root);
    if (!family) return {};
    const Tally& tally = family->tally;
    Sums sums;
    sums.size = Tally::sum(tally.sizes) - tally.sizes[Counted::Stopped];
    sums.done = Tally::sum(tally.bytes) - tally.bytes[Counted::Stopped];
    // Taken from the sizes, not from the number of files, so it is comparable with `size` and
    // `done`.
    sums.finished = tally.sizes[Kind::Finished];
    sums.tasks = int(Tally::sum(tally.files) + Tally::sum(tally.folders));
    sums.waiting = tally.of(Kind::Waiting);
    sums.pausing = tally.pausing;
    sums.unfinished = tally.unfinished();
    sums.stoppedFiles = tally.files[Counted::Stopped];
    return sums;
}

// The meter's value counts while the meter isn't silent, even if it is 0. Otherwise the caller
// gets back its own `sum`.
qint64 TaskSpeeds::below(const TaskBook& book, const QString& root, qint64 sum) {
    std::lock_guard lock(book.m_core->mutex);
    const TaskBook::Family* const family = book.m_core->families.value(root);
    return family && !family->speed.isSilent(steadyMs()) ? family->speed.value() : sum;
}

// Without an account, the meters of all accounts are added up. They count only while a run in this
// direction is at work for a meant account, because a meter may not be silent yet when the last
// run has ended.
qint64 TaskSpeeds::ofAll(const TaskBook& book, cloudcore::Direction direction, qint64 sum, std::optional<int> account) {
    std::lock_guard lock(book.m_core->mutex);
    const auto isMeant = [account](int id) { return !account || *account == id; };
    const auto& runs = book.m_core->runs;
    const bool isAnyAtWork = std::any_of(runs.begin(), runs.end(), [&](const TaskRun* run) {
        return directionOf(*run->task()) == direction && isMeant(run->task()->accountId);
    });
    if (!isAnyAtWork) return sum;
    const qint64 now = steadyMs();
    qint64 speed = 0;
    for (auto lists = book.m_core->lists.cbegin(); lists != book.m_core->lists.cend(); ++lists) {
        const SpeedMeter& measured = lists->speeds[int(direction)];
        if (isMeant(lists.key()) && !measured.isSilent(now)) speed += measured.value();
    }
    // Unlike in below(), a measured 0 also gives way to `sum`.
    return speed > 0 ? speed : sum;
}

bool TaskBook::hasUnfinished(Direction direction) const {
    std::lock_guard lock(m_core->mutex);
    const auto& tops = m_core->tops[int(direction)];
    // Begins with the newest task, as it is the most likely to be unfinished.
    return std::any_of(tops.rbegin(), tops.rend(), [](const Entry* e) { return !e->isOver(); });
}

int TaskBook::openDownloads() const {
    std::lock_guard lock(m_core->mutex);
    return m_core->openDownloads;
}

// The index has only the hash of a content as its key, and different strings can share a hash. So
// each candidate's own value, read through `contentOf`, is compared as well.
TaskBook::Tasks TaskBook::ofContent(const QString& content, QString (CloudFileBase::*contentOf)() const) const {
    std::lock_guard lock(m_core->mutex);
    QVector<const Entry*> same;
    const uint key = qHash(content);
    for (auto it = m_core->byContent.constFind(key); it != m_core->byContent.constEnd() && it.key() == key; ++it)
        if (((*it)->record.data()->*contentOf)() == content) same.append(*it);
    // The order within a hash is arbitrary. Sorting makes the result the same for each call.
    std::sort(same.begin(), same.end(), [](const Entry* a, const Entry* b) { return a->lsid < b->lsid; });
    return mapped<Tasks>(same, &Entry::record);
}

TaskBook::Tasks TaskBook::downloadsOf(const QString& sid) const { return ofContent(sid, &CloudFileBase::getsid); }
TaskBook::Tasks TaskBook::uploadsOf(const QString& path) const { return ofContent(path, &CloudFileBase::getlocalPath); }

// Filters a copy, after the inner call has released the lock.
TaskBook::Tasks TaskBook::downloadsOf(const QString& name, const QString& sid) const {
    Tasks found = downloadsOf(sid);
    const auto hasOther = [&name](const CloudFileBasePtr& task) { return task->getname() != name; };
    found.erase(std::remove_if(found.begin(), found.end(), hasOther), found.end());
    return found;
}

// ---- pages ----

namespace {

// The places of one rank (Counted::place) that a folder's list shows: `first` has the tasks without an error, `last`
// those with an error. If the list hides failed tasks, `last` is the same as `first`.
struct Shown {
    int first, last;
    // If both places are the same, the number is added once. With 4 tasks in `first` and 2 in
    // `last`, the list shows 6, or 4 if it hides failed tasks.
    int in(const Places& places) const { return places[size_t(first)] + (last > first ? places[size_t(last)] : 0); }
    bool has(int place) const { return place == first || place == last; }
};

}  // namespace

// The list shows rank after rank, and within a rank family after family. An unknown folder, a
// negative start or a count below 1 gives an empty page and a total of 0.
TaskBook::Keys TaskBook::page(const QString& folder, int start, int count, int& total) {
    std::lock_guard lock(m_core->mutex);
    const Entry* const above = m_core->find(folder);
    total = 0;
    if (!above || start < 0 || count < 1) return {};
    const QVector<const Family*> families = m_core->familiesFrom(*above);
    QVector<Entry*> found;
    const auto read = [&] {
        found.clear();
        total = 0;
        for (int rank = 0; rank < pages::Ranks; rank++) {
            for (const Family* family : families) {
                const bool hidesFailed = pages::hidesFailed(*family->folder->record, family->folder->isAtTop);
                // Each rank has two neighbouring places: rank 1 has 2 and 3, or just 2 if failed
                // tasks are hidden.
                const Shown shown{2 * rank, hidesFailed ? 2 * rank : 2 * rank + 1};
                int position = total;
                total += shown.in(family->places);
                // Goes on to the next family even when the page is full, as `total` must cover the
                // whole list.
                if (total <= start || found.size() == count) continue;
                for (const Stretch& stretch : family->stretches) {
                    const int here = shown.in(stretch.places);
                    // Skips a whole stretch by its counts. With start 50 and position 30, a
                    // stretch showing 15 ends at 45 and is skipped. If the next shows 10, its
                    // entries are walked: five are passed over, and the sixth is the page's first.
                    if (position + here <= start) {
                        position += here;
                        continue;
                    }
                    Entry* e = stretch.first;
                    for (int i = 0; i < stretch.size && found.size() < count; i++, e = e->next)
                        if (shown.has(e->counted.place) && position++ >= start) found.append(e);
                    if (found.size() == count) break;
                }
            }
        }
    };
    // The check below uses count_if, not any_of, because count() has to correct every changed
    // entry of the page, not just the first.
    read();
    // A host may have written to these records. If so, count() corrects the lists, and the page is read again.
    if (std::count_if(found.begin(), found.end(), [this](Entry* e) { return m_core->count(*e); })) read();
    return mapped<Keys>(found, &Entry::lsid);
}

// Returns a page of the list. Steps to its beginning from the nearer end of the list.
template <class Set>
static QVector<typename Set::value_type> cut(const Set& all, int start, int count, int& total) {
    total = int(all.size());
    if (start < 0 || start >= total) return {};
    QVector<typename Set::value_type> found;
    // With 100 entries, start 90 takes 10 steps back from the end instead of 90 forward.
    auto from = start <= total / 2 ? std::next(all.begin(), start) : std::prev(all.end(), total - start);
    for (; from != all.end() && found.size() < count; ++from) found.append(*from);
    return found;
}

TaskBook::Keys TaskBook::finishedPage(const QString& root, int start, int count, int& total) const {
    std::lock_guard lock(m_core->mutex);
    const Family* family = m_core->families.value(root);
    total = 0;
    return family ? mapped<Keys>(cut(family->finished, start, count, total), &Entry::lsid) : Keys();
}

// An account without lists gets default sums.
TaskBook::TopSums TaskBook::topSums(int accountId, Direction direction) const {
    std::lock_guard lock(m_core->mutex);
    const auto lists = m_core->lists.constFind(accountId);
    return lists == m_core->lists.constEnd() ? TopSums() : lists->sums[int(direction)];
}

TaskBook::Tasks TaskBook::topPage(int accountId, Direction direction, int start, int count, int& total) const {
    std::lock_guard lock(m_core->mutex);
    const Core::Lists& lists = m_core->lists[accountId];
    const auto &shown = lists.shown[int(direction)], &running = lists.running[int(direction)];
    const auto read = [&] {
        int unused = 0;
        // With a limit of 0 nothing is put in front, and the page is a plain part of `shown`. The
        // number of running tasks goes to `unused`, as `total` has to be that of `shown`.
        const auto front = cut(running, 0, m_core->rules.listsFiles ? pages::MostFrontMounted : 0, unused);
        const QVector<Entry*> first = front.mid(start, count);
        // The rest of the page comes from `shown`. This also contains the running tasks that were put in front. They
        // are left out here, so that no task comes twice.
        const int wanted = std::min(count, int(shown.size())) - first.size();
        // Example: `shown` is t0 to t9, and t4 and t7 are in front, so the list reads t4, t7, t0,
        // t1, t2, t3, t5, t6, t8, t9. For start 9 and count 3, reading begins at 9 - 2 = 7 and
        // gives t7, t8, t9. The extra front.size() entries make up for those erased below.
        QVector<Entry*> others = cut(shown, std::max(start - front.size(), 0), wanted + front.size(), total);
        const auto isBefore = [&others](const Entry* e) { return Core::ById()(e, others.first()); };
        // Front tasks that stand before this part of `shown` shift it by one place each. In the
        // example t4 does, so `passed` is 1. Without t7, t8 and t9 are left, t8 is skipped, and
        // the page is t9.
        const auto passed = others.isEmpty() ? 0 : std::count_if(front.begin(), front.end(), isBefore);
        const auto isInFront = [&front](Entry* e) { return front.contains(e); };
        others.erase(std::remove_if(others.begin(), others.end(), isInFront), others.end());
        return first + others.mid(int(passed), wanted);
    };
    QVector<Entry*> found = read();
    // A host may have written to these records. If so, list() corrects the lists, and the page is read again.
    if (std::count_if(found.begin(), found.end(), [this](Entry* e) { return m_core->list(*e); })) found = read();
    return mapped<Tasks>(found, &Entry::record);
}

TaskBook::Tasks TaskBook::endedPage(int accountId, int start, int count, int& total) const {
    std::lock_guard lock(m_core->mutex);
    return mapped<Tasks>(cut(m_core->lists[accountId].ended, start, count, total), &Entry::record);
}
