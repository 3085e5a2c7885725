#pragma once
// Archives with log files that clients have sent to the service. Thread-safe.
#include <QMap>
#include <QString>
#include <QVector>
#include <mutex>

struct SentLog {
    QString account;
    QByteArray bytes;
};

namespace cloudservice {

class Logs {
public:
    void announce(const QString& id, const QString& account, qint64 size) {
        std::lock_guard lock(m_mutex);
        m_begun[id] = {account, {}, size};
    }
    bool receive(const QString& id, const QByteArray& bytes) {
        std::lock_guard lock(m_mutex);
        const auto log = m_begun.find(id);
        if (log == m_begun.end() || log->size != bytes.size()) return false;
        log->bytes = bytes;
        return true;
    }
    // Returns false if the log is unknown or its bytes haven't arrived.
    bool commit(const QString& id) {
        std::lock_guard lock(m_mutex);
        const auto log = m_begun.find(id);
        if (log == m_begun.end() || log->bytes.size() != log->size) return false;
        m_sent.append({log->account, log->bytes});
        m_begun.erase(log);
        return true;
    }
    QVector<SentLog> all() const {
        std::lock_guard lock(m_mutex);
        return m_sent;
    }

private:
    struct Begun : SentLog {
        Begun() = default;
        Begun(const QString& account, const QByteArray& bytes, qint64 size) : SentLog{account, bytes}, size(size) {}
        qint64 size = 0;
    };
    mutable std::mutex m_mutex;  // guards all below
    QMap<QString, Begun> m_begun;
    QVector<SentLog> m_sent;
};

}  // namespace cloudservice
