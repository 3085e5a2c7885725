/*
 * Builds a small certificate chain with OpenSSL: a self-signed root, made once in the constructor,
 * and a fresh server certificate for each call of issue(), signed with the root's key. Both go
 * through make(), which tells them apart by whether alternative names are passed. A server context
 * carries just its own certificate, so a client can verify it only after loading the text from
 * pem(). The serial counter is shared by all certificates and has no lock, so calls of issue()
 * must not overlap.
 */
#include "service/http/authority.h"

#include <openssl/pem.h>
#include <openssl/x509v3.h>

#include "service/secrets.h"

namespace cloudservice {

static std::shared_ptr<EVP_PKEY> newKey() { return {EVP_EC_gen("P-256"), EVP_PKEY_free}; }

static void extend(X509* certificate, X509* issuer, int kind, const char* value) {
    X509V3_CTX context;
    X509V3_set_ctx(&context, issuer, certificate, nullptr, nullptr, 0);
    X509_EXTENSION* extension = X509V3_EXT_conf_nid(nullptr, &context, kind, value);
    // X509_add_ext() stores a copy, so the extension made here still has to be freed.
    X509_add_ext(certificate, extension, -1);
    X509_EXTENSION_free(extension);
}

// Each authority has a name of its own. Otherwise a client that trusts several services could check a certificate with
// the wrong authority.
Authority::Authority(const QByteArray& address) : m_address(address), m_key(newKey()) {
    // m_certificate is still empty while make() runs here, and that is what makes the root its own
    // issuer.
    const QByteArray name = "Test authority " + randomHex(16).toLatin1();
    m_certificate = make(name.constData(), nullptr, -2, 365, m_key);
}

Authority::Paper Authority::make(const char* name, const char* alternativeNames, long fromDays, long toDays,
                                 const Key& subjectKey) {
    Paper paper(X509_new(), X509_free);
    // The version field counts from zero, so 2 means X.509 version 3, the one that allows
    // extensions.
    X509_set_version(paper.get(), 2);
    ASN1_INTEGER_set(X509_get_serialNumber(paper.get()), m_serial++);
    X509_gmtime_adj(X509_getm_notBefore(paper.get()), fromDays * 86400);
    X509_gmtime_adj(X509_getm_notAfter(paper.get()), toDays * 86400);
    X509_set_pubkey(paper.get(), subjectKey.get());
    X509_NAME* subject = X509_get_subject_name(paper.get());
    X509_NAME_add_entry_by_txt(subject, "CN", MBSTRING_ASC, reinterpret_cast<const unsigned char*>(name), -1, -1, 0);

    // The subject name must be complete by now, because a root copies it as its issuer name.
    X509* issuer = m_certificate ? m_certificate.get() : paper.get();
    X509_set_issuer_name(paper.get(), X509_get_subject_name(issuer));
    if (alternativeNames) {
        extend(paper.get(), issuer, NID_subject_alt_name, alternativeNames);
        extend(paper.get(), issuer, NID_ext_key_usage, "serverAuth");
    } else {
        extend(paper.get(), issuer, NID_basic_constraints, "critical,CA:TRUE");
        extend(paper.get(), issuer, NID_key_usage, "critical,keyCertSign,cRLSign");
        // "hash" is computed from the public key, so the key has to be set before.
        extend(paper.get(), issuer, NID_subject_key_identifier, "hash");
    }
    // The signature covers all fields above, so it comes last.
    X509_sign(paper.get(), m_key.get(), EVP_sha256());
    return paper;
}

QByteArray Authority::pem() const {
    const std::unique_ptr<BIO, decltype(&BIO_free)> text(BIO_new(BIO_s_mem()), BIO_free);
    PEM_write_bio_X509(text.get(), m_certificate.get());
    char* data = nullptr;
    // `data` points into the BIO's memory, so the bytes are copied before `text` frees it.
    const long size = BIO_get_mem_data(text.get(), &data);
    return QByteArray(data, int(size));
}

std::shared_ptr<SSL_CTX> Authority::issue(Certificate kind) {
    const Key subjectKey = newKey();
    const QByteArray names = "DNS:localhost,IP:" + m_address;
    // Each bad kind has one flaw: the expired certificate has the right names but ended yesterday,
    // the other is valid now but names another host.
    const Paper paper = kind == Certificate::ForAnotherHost
                            ? make("elsewhere.invalid", "DNS:elsewhere.invalid", -1, 30, subjectKey)
                        : kind == Certificate::Expired ? make("localhost", names.constData(), -30, -1, subjectKey)
                                                       : make("localhost", names.constData(), -1, 30, subjectKey);
    std::shared_ptr<SSL_CTX> context(SSL_CTX_new(TLS_server_method()), SSL_CTX_free);
    SSL_CTX_set_min_proto_version(context.get(), TLS1_2_VERSION);
    SSL_CTX_use_certificate(context.get(), paper.get());
    SSL_CTX_use_PrivateKey(context.get(), subjectKey.get());
    return context;
}

}  // namespace cloudservice
