#pragma once
// Makes random tokens and other secrets, and keeps a list of all of them. With the list a test can check that no secret
// gets into a log.
#include <QString>
#include <QStringList>
#include <mutex>

namespace cloudservice {

QString randomHex(int characters);

class Secrets {
public:
    QString make(int characters = 32) {
        const QString secret = randomHex(characters);
        note(secret);
        return secret;
    }
    void note(const QString& secret) {
        std::lock_guard lock(m_mutex);
        m_handedOut += secret;
    }
    QStringList all() const {
        std::lock_guard lock(m_mutex);
        return m_handedOut;
    }

private:
    mutable std::mutex m_mutex;  // guards m_handedOut
    QStringList m_handedOut;
};

}  // namespace cloudservice
