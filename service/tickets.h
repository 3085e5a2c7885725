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
    explicit Tickets(Secrets& secrets) : m_secrets(secrets) {}

    // `purpose` names the page or service that will accept the ticket.
    QString issue(const QString& account, const QString& purpose) {
        const QString ticket = m_secrets.make();
        std::lock_guard lock(m_mutex);
        m_issued[ticket] = {account, purpose};
        return ticket;
    }
    // Returns the ticket's account. Returns an empty text if the ticket was used before or has another purpose.
    QString redeem(const QString& ticket, const QString& purpose) {
        std::lock_guard lock(m_mutex);
        const Ticket found = m_issued.take(ticket);
        return found.purpose == purpose ? found.account : QString();
    }
    // Returns true at the first call with this text, false at later ones.
    bool isNew(const QByteArray& nonce) {
        std::lock_guard lock(m_mutex);
        const bool known = m_seen.contains(nonce);
        m_seen += nonce;
        return !known;
    }

private:
    struct Ticket {
        QString account, purpose;
    };
    Secrets& m_secrets;
    std::mutex m_mutex;  // guards all below
    QHash<QString, Ticket> m_issued;
    QSet<QByteArray> m_seen;
};

}  // namespace cloudservice
