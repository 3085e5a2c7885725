#include "tls.h"

#include <QDateTime>
#include <QFileInfo>
#include <QHostAddress>
#include <QMutex>
#include <QUrl>

#include "base/http/trust.h"
#include "base/log.h"

constexpr int readAheadSize = 64 * 1024;  // one system call can read several TLS records

static SSL_CTX* newContext(const QString& extraCa) {
    SSL_CTX* context = SSL_CTX_new(TLS_client_method());
    if (!context) return nullptr;
    SSL_CTX_set_min_proto_version(context, TLS1_2_VERSION);
    SSL_CTX_set_verify(context, SSL_VERIFY_PEER, nullptr);
    SSL_CTX_set_read_ahead(context, 1);
    SSL_CTX_set_default_read_buffer_len(context, readAheadSize);
    SSL_CTX_set_default_verify_paths(context);
    if (!extraCa.isEmpty() && !SSL_CTX_load_verify_file(context, QFile::encodeName(extraCa).constData()))
        CLOUD_LOG(level::critical) << " can't read the certificates in " << extraCa << ": " << tlsErrorText(nullptr);
    return context;
}

// Returns the TLS settings for new connections, with the certificates that are trusted now. Returns null if there is no
// memory.
static std::shared_ptr<SSL_CTX> tlsContext() {
    // Never destroyed, because transfers may still run while the process ends.
    static QBasicMutex mutex;  // guards `context` and `madeFrom`
    static auto& context = *new std::shared_ptr<SSL_CTX>;
    static auto& madeFrom = *new QString;

    const QString extraCa = extraCaFile();
    const QFileInfo file(extraCa);
    const QString source = extraCa.isEmpty() ? "system"
                                             : extraCa + QString::number(file.lastModified().toMSecsSinceEpoch()) +
                                                   ' ' + QString::number(file.size());
    QMutexLocker lock(&mutex);
    if (!context || madeFrom != source) {
        context.reset(newContext(extraCa), SSL_CTX_free);
        madeFrom = source;
    }
    return context;
}

void SocketOutput::take(int count) {
    m_sent += count;
    if (!isEmpty()) return;
    m_bytes.resize(0);  // keeps the memory for the next bytes if makeBio() has reserved it
    m_sent = 0;
}

BIO* SocketOutput::makeBio() {
    static BIO_METHOD* const method = [] {
        BIO_METHOD* made = BIO_meth_new(BIO_get_new_index() | BIO_TYPE_SOURCE_SINK, "collected records");
        BIO_meth_set_write(made, &SocketOutput::write);
        BIO_meth_set_ctrl(made, &SocketOutput::control);
        return made;
    }();
    BIO* bio = BIO_new(method);
    if (!bio) return nullptr;
    m_bytes.reserve(4096);
    BIO_set_data(bio, this);
    BIO_set_init(bio, 1);
    return bio;
}

int SocketOutput::write(BIO* bio, const char* data, int size) {
    static_cast<SocketOutput*>(BIO_get_data(bio))->add(data, size);
    return size;
}

SslPointer newTlsClient(int socket, const QString& host, SocketOutput& output) {
    const std::shared_ptr<SSL_CTX> context = tlsContext();
    SslPointer ssl(context ? SSL_new(context.get()) : nullptr);  // keeps the context alive
    BIO* input = ssl ? BIO_new_socket(socket, BIO_NOCLOSE) : nullptr;
    BIO* out = input ? output.makeBio() : nullptr;
    if (!out) {
        BIO_free(input);
        return nullptr;
    }
    SSL_set_bio(ssl.get(), input, out);
    SSL_set_connect_state(ssl.get());
    // Without a host name or an address to compare, TLS would accept the certificate of any server.
    const QByteArray name = QUrl::toAce(host);
    QHostAddress address(host);
    if (!address.isNull()) {
        address.setScopeId({});  // the network interface, as in fe80::1%eth0, is never in a certificate
        const QByteArray text = address.toString().toLatin1();
        if (!X509_VERIFY_PARAM_set1_ip_asc(SSL_get0_param(ssl.get()), text.constData())) return nullptr;
    } else {
        if (name.isEmpty() || !SSL_set1_host(ssl.get(), name.constData())) return nullptr;
        SSL_set_tlsext_host_name(ssl.get(), name.constData());
    }
    return ssl;
}

QString tlsErrorText(const SSL* ssl) {
    const long refusal = ssl ? SSL_get_verify_result(ssl) : X509_V_OK;
    if (refusal != X509_V_OK) {
        ERR_clear_error();
        return X509_verify_cert_error_string(refusal);
    }
    char text[256] = "";
    if (const unsigned long code = ERR_get_error()) ERR_error_string_n(code, text, sizeof text);
    ERR_clear_error();
    return text;
}
