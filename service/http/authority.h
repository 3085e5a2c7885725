#pragma once
// A certificate authority for one service. It issues the certificates of the service's https addresses.
#include <openssl/ssl.h>

#include <QByteArray>
#include <memory>

namespace cloudservice {

class Authority {
public:
    enum class Certificate { Good, Expired, ForAnotherHost };

    explicit Authority(const QByteArray& address);  // the IPv4 address for which its certificates are

    QByteArray pem() const;  // the authority's own certificate, which clients have to trust
    // Returns a TLS context for a server, with a new certificate for `address` and localhost. A certificate of another
    // kind than Certificate::Good is wrong on purpose, to test that clients refuse it.
    std::shared_ptr<SSL_CTX> issue(Certificate kind);

private:
    using Key = std::shared_ptr<EVP_PKEY>;
    using Paper = std::shared_ptr<X509>;
    Paper make(const char* name, const char* alternativeNames, long fromDays, long toDays, const Key& key);

    const QByteArray m_address;
    Key m_key;
    Paper m_certificate;
    long m_serial = 1;
};

}  // namespace cloudservice
