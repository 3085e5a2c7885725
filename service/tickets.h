#pragma once
// Texts that sign an account in somewhere else, each of them once, and what must not come a second time.
// Thread-safe.
#include <QHash>
#include <QSet>
#include <mutex>

#include "service/secrets.h"

namespace cloudservice {

class Tickets {
public:
    explicit Tickets(Secrets& secrets) : secrets(secrets) {}

    // purpose: for which page or service it is good.
    QString issue(const QString& account, const QString& purpose) {
        const QString ticket = secrets.make();
        std::lock_guard lock(mutex);
        issued[ticket] = {account, purpose};
        return ticket;
    }
    // The account; empty when it has been used or was for something else.
    QString redeem(const QString& ticket, const QString& purpose) {
        std::lock_guard lock(mutex);
        const Ticket found = issued.take(ticket);
        return found.purpose == purpose ? found.account : QString();
    }
    // False when this text was here before.
    bool isNew(const QByteArray& nonce) {
        std::lock_guard lock(mutex);
        const bool known = seen.contains(nonce);
        seen += nonce;
        return !known;
    }

private:
    struct Ticket {
        QString account, purpose;
    };
    Secrets& secrets;
    std::mutex mutex;  // guards what follows
    QHash<QString, Ticket> issued;
    QSet<QByteArray> seen;
};

}  // namespace cloudservice
