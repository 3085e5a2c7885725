#include "base/http/trust.h"

#include "base/async/replaceable.h"
#include "platform/lasting.h"

// A transfer may still run when the statics go.
static Replaceable<QString>& path() { return lasting<path>(); }

void setExtraCaFile(const QString& newPath) { path().set(newPath); }

QString extraCaFile() { return path().get(); }
