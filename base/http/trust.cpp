#include "base/http/trust.h"

#include "base/async/guarded.h"
#include "platform/lasting.h"

// Never destroyed: a transfer may still run while static objects are destroyed.
static Guarded<QString>& path() { return lasting<path>(); }

void setExtraCaFile(const QString& newPath) { path().set(newPath); }

QString extraCaFile() { return path().get(); }
