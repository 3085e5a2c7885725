#include <QStringList>

#include "base/records/cloudfile.h"
#include "base/records/cloudfolder.h"
#include "base/steadyms.h"
#include "base/text/convert.h"

void CloudFileBase::recordTimestamp(const QString& stage) {
    // Keeps the time in UTC, because converting it is slow. Only the log needs the local time: stageTimeToString().
    m_stages.with([&](Stages& s) { s.list.append({stage, QDateTime::currentDateTimeUtc()}); });
}

QString CloudFileBase::stageTimeToString() const {
    return m_stages.with([](const Stages& s) {
        QStringList texts;
        for (const auto& stage : s.list)
            texts << stage.first + "=" + localTime(stage.second.toMSecsSinceEpoch()).toString("hh:mm:ss.zzz");
        return texts.join(",");
    });
}

void CloudFileBase::clearStageTimestamp() {
    m_stages.with([](Stages& s) { s.list.clear(); });
}

void CloudFile::setDownloadUrl(const std::string& url) { m_downloadAddress.set(&DownloadAddress::url, url); }

void CloudFile::setDownloadUrlExpiredAt(qint64 remainingSeconds) {
    constexpr qint64 LongestSeconds = 10LL * 365 * 24 * 3600;  // prevents an overflow below, whatever the service says
    m_downloadAddress.set(&DownloadAddress::expiresAtMs,
                          steadyMs() + qBound<qint64>(0, remainingSeconds, LongestSeconds) * 1000);
}

bool CloudFile::downloadUrlIsExpired() const {
    return m_downloadAddress.with(
        [](const DownloadAddress& address) { return address.url.empty() || steadyMs() >= address.expiresAtMs; });
}

void CloudFolder::appendChildren(int id) {
    m_fields.with([&](Fields& f) { f.Children.append(id); });
}
void CloudFolder::pushFrontChildren(int id) {
    m_fields.with([&](Fields& f) { f.Children.prepend(id); });
}
void CloudFolder::deleteChildren(int id) {
    m_fields.with([&](Fields& f) {
        f.Children.removeAll(id);
        f.folderChildren.removeAll(id);
    });
}
void CloudFolder::clearChildren() {
    m_fields.with([](Fields& f) {
        f.Children.clear();
        f.folderChildren.clear();
    });
}
int CloudFolder::childrenAt(int index) const {
    return m_fields.with([&](const Fields& f) { return f.Children.value(index, -1); });
}
int CloudFolder::childrenSize() const {
    return m_fields.with([](const Fields& f) { return f.Children.size(); });
}
int CloudFolder::indexOfChildren(int id) const {
    return m_fields.with([&](const Fields& f) { return f.Children.indexOf(id); });
}
void CloudFolder::setChildrenLsid(const QVector<QString>& lsids) {
    ChildTasks next;
    for (const QString& lsid : lsids) {
        if (next.known.contains(lsid)) continue;
        next.known.insert(lsid);
        next.inOrder.append(lsid);
    }
    m_childTasks.with([&](ChildTasks& tasks) { std::swap(tasks, next); });
}
void CloudFolder::appendChildrenLsid(const QString& lsid) {
    m_childTasks.with([&](ChildTasks& tasks) {
        if (tasks.known.contains(lsid)) return;
        tasks.known.insert(lsid);
        tasks.inOrder.append(lsid);
    });
}
bool CloudFolder::isInvalid(int maxAgeSeconds) const {
    const QDateTime cached = getcacheCreateTime();
    const qint64 age = cached.isValid() ? cached.secsTo(QDateTime::currentDateTimeUtc()) : -1;
    return age < 0 || age > maxAgeSeconds;  // below 0: never listed, or the clock was set back
}
