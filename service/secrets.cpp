/*
 * Makes random hex text with OpenSSL.
 */
#include "service/secrets.h"

#include <openssl/rand.h>

#include <QByteArray>

namespace cloudservice {

QString randomHex(int characters) {
    // A byte gives two digits, so 5 characters take 3 bytes.
    QByteArray bytes((characters + 1) / 2, Qt::Uninitialized);
    RAND_bytes(reinterpret_cast<unsigned char*>(bytes.data()), bytes.size());
    return QString::fromLatin1(bytes.toHex().left(characters));
}

}  // namespace cloudservice
