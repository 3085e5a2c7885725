#pragma once
// Random texts that give access, and a list of every one that was handed out, so that a test can look for
// them where they mustn't be.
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
        std::lock_guard lock(mutex);
        handedOut += secret;
    }
    QStringList all() const {
        std::lock_guard lock(mutex);
        return handedOut;
    }

private:
    mutable std::mutex mutex;  // guards handedOut
    QStringList handedOut;
};

}  // namespace cloudservice
