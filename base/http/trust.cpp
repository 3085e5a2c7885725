#include "base/http/trust.h"

#include "base/async/guarded.h"
#include "platform/lasting.h"

// A transfer may still run when the statics go.
static Guarded<QString>& path() { return lasting<path>(); }

void setExtraCaFile(const QString& newPath) { path().set(newPath); }

QString extraCaFile() { return path().get(); }
