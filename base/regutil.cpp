#include "base/regutil.h"

QString regUtil::clientKey() {
    return "Software\\sorvelbrinta\\Quelby\\";
}

QString regUtil::accountKey(const QString& account) {
    return clientKey() + calculateBase64(account);
}

QString regUtil::calculateBase64(const QString& text) {
    return QString::fromLatin1(text.toUtf8().toBase64());
}
