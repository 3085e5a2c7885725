#pragma once
// A certificate authority that lives as long as the service, and the certificates it issues for the
// listeners.
#include <openssl/ssl.h>

#include <QByteArray>
#include <memory>

namespace cloudservice {

class Authority {
public:
    enum class Certificate { Good, Expired, ForAnotherHost };

    Authority();

    QByteArray pem() const;  // what a client has to trust
    // A server context with a fresh certificate for 127.0.0.1 and localhost, or with the asked flaw.
    std::shared_ptr<SSL_CTX> issue(Certificate kind);

private:
    using Key = std::shared_ptr<EVP_PKEY>;
    using Paper = std::shared_ptr<X509>;
    Paper make(const char* name, const char* alternativeNames, long fromDays, long toDays, const Key& key);

    Key key;
    Paper certificate;
    long serial = 1;
};

}  // namespace cloudservice
