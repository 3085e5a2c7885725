#include "base/http/trust.h"

#include "base/async/replaceable.h"

static Replaceable<QString>& path() {
    static auto& value = *new Replaceable<QString>;  // a transfer may still run when the statics go
    return value;
}

void setExtraCaFile(const QString& newPath) { path().set(newPath); }

QString extraCaFile() { return path().get(); }
