#include "host/outage.h"

#include "base/async/asynop.h"
#include "base/results.h"
#include "cache/taskkeys.h"
#include "host/failure.h"
#include "host/login.h"
#include "host/terminal.h"
#include "net/businesstype.h"
#include "net/cloudnetfactory.h"
#include "net/pds/cloudpdsnet.h"

namespace {
constexpr int LookEveryMs = 1000;
constexpr int LongestStandstillMs = 10000;  // then the service is asked, although nothing has failed yet
constexpr qint64 LongestOutageMs = 24 * 3600 * 1000;
// A virus scanner or firewall may cut off a file each time. So a file gets only this many tries if the service answers
// and no more bytes arrive.
constexpr int MostTries = 3;

// Returns whether the service answers. Asks it to list the top of the personal disk, because that changes nothing. If
// only listings fail, the service still counts as away, because downloads of folders need them. But with mayMissLists,
// an answer to another question is enough.
bool isServiceThere(const QString& account, bool mayMissLists) {
    const auto net = CloudNetFactory::pdsCreate(account, PersonalSpace, {}).staticCast<CloudPDSNet>();
    if (!net) return true;  // the login has ended: waiting doesn't help
    CloudContentReqBase top;
    top.catalogID = "/";
    QVector<CloudFileBasePtr> entries;
    QString nextPage;
    if (!Failure::isUnanswered(net->batchGetDownloadUrl(top, entries, nextPage))) return true;
    bool exists = false;
    return mayMissLists && !Failure::isUnanswered(net->checkExits(top.catalogID, "name", {}, exists, nullptr, nullptr));
}
}  // namespace

// Returns the answer to the latest question and forgets it. If there is none, asks the service in the background.
Outage::Answer Outage::ask(bool mayMissLists) {
    const Answer found = *m_answer;
    if (found == Asked) return None;
    *m_answer = found == None ? Asked : None;
    if (found == None)
        AsynOp::run([answer = m_answer, account = currentAccount(), mayMissLists] {
            *answer = isServiceThere(account, mayMissLists) ? There : Away;
        });
    return found;
}

static bool isCutOff(const TaskKeeper::Task& task) {
    return tasks::is(task::State::Held, task) && Failure::isUnanswered(task->error);
}

bool Outage::isTooLong() const { return isKnown() && m_sinceAway.hasExpired(LongestOutageMs); }

bool Outage::allowsRetry(bool mayMissLists) {
    m_isDoubtful = true;
    m_mayMissLists = mayMissLists;
    return !isTooLong() && m_tries[{}].count++ < MostTries;
}

Outage::Tasks Outage::cutOff(const Task& task) const {
    if (isTooLong()) return {};
    Tasks below = TaskKeeper::of(task).reasonsOf(task);
    below.removeAll(task);
    const auto isHeld = [](const Task& part) {
        return tasks::is(task::State::Held, part) || tasks::is(task::State::Pausing, part);
    };
    int failed = 0, paused = 0;
    for (const Task& part : qAsConst(below))
        if (isHeld(part)) ++(part->error != 0 ? failed : paused);
    // If all files of a folder have failed, it has the error of one of them. Its start would also start files that can't
    // arrive. But if the folder couldn't be listed, files in it were paused, and only its own start starts them.
    const bool hasFailedItself = isHeld(task) && task->error != 0 && (failed == 0 || paused > 0);
    return filtered(hasFailedItself ? Tasks{task} : below, [this](const Task& part) {
        const Tries former = m_tries.value(part->getlsid());
        return isCutOff(part) && (former.count < MostTries || part->currentSize > former.size);
    });
}

bool Outage::holds(const Task& task) {
    if (!m_held.contains(task->getlsid()) && !cutOff(task).isEmpty()) m_held.insert(task->getlsid());
    return m_held.contains(task->getlsid());
}

void Outage::watch(const QMap<QString, Task>& transfers, bool isAsking) {
    if (m_sinceLook.isValid() && !m_sinceLook.hasExpired(LookEveryMs)) return;
    m_sinceLook.start();
    m_held.clear();
    Tasks found;
    qint64 arrived = 0;
    bool isMoving = isAsking;
    for (const Task& task : transfers) {
        found += cutOff(task);
        arrived += task->currentSize;
        isMoving |= tasks::standingOf(task).isMoving;
    }
    // On a silent line a file fails only after minutes. The user should know the reason before.
    if (std::exchange(m_progress, arrived) != arrived) m_sinceProgress.start();
    const bool isStill = isMoving && m_sinceProgress.hasExpired(LongestStandstillMs);
    if (found.isEmpty() && !isStill && !isKnown() && !m_isDoubtful) return;
    const Answer said = ask(found.isEmpty() && m_mayMissLists);
    if (said == Away) {
        m_tries.clear();
        if (isKnown()) return;
        m_isAway = true;
        m_sinceAway.start();
        terminal::warn("The service can't be reached. The transfers go on when it answers again; Ctrl+C ends this.");
    }
    if (said != There) return;
    if (m_isAway.exchange(false)) terminal::warn("The service answers again.");
    m_isDoubtful = false;
    m_sinceProgress.start();
    for (const Task& task : qAsConst(found)) {
        Tries& former = m_tries[task->getlsid()];
        former.count = task->currentSize > former.size ? 1 : former.count + 1;
        former.size = qMax<qint64>(former.size, task->currentSize);
    }
    tasks::order("start", found);
}
