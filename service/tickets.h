#pragma once
// Tickets with which a client signs its user in to a web page or another service. Each works once. This class also
// recognises texts that clients may use only once, such as nonces. Thread-safe.
#include <QHash>
#include <QSet>
#include <mutex>

#include "service/secrets.h"

namespace cloudservice {

class Tickets {
public:
    explicit Tickets(Secrets& secrets) : secrets(secrets) {}

    // `purpose` names the page or service that will accept the ticket.
    QString issue(const QString& account, const QString& purpose) {
        const QString ticket = secrets.make();
        std::lock_guard lock(mutex);
        issued[ticket] = {account, purpose};
        return ticket;
    }
    // Returns the ticket's account. Returns an empty text if the ticket was used before or has another purpose.
    QString redeem(const QString& ticket, const QString& purpose) {
        std::lock_guard lock(mutex);
        const Ticket found = issued.take(ticket);
        return found.purpose == purpose ? found.account : QString();
    }
    // Returns true at the first call with this text, false at later ones.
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
    std::mutex mutex;  // guards all below
    QHash<QString, Ticket> issued;
    QSet<QByteArray> seen;
};

}  // namespace cloudservice
