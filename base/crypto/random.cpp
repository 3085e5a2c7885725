#include "base/crypto/random.h"

#include <openssl/rand.h>

#include <cstring>

QString randomText(int characters, const char* alphabet) {
    const int letters = static_cast<int>(std::strlen(alphabet));
    const int fair = 256 / letters * letters;  // bytes from here on are skipped: they would favour the first letters
    QString text;
    while (text.size() < characters) {
        unsigned char byte = 0;
        if (RAND_bytes(&byte, 1) != 1) return {};
        if (byte < fair) text += QLatin1Char(alphabet[byte % letters]);
    }
    return text;
}
