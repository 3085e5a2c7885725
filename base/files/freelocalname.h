#pragma once
#include <QString>
#include <functional>

#include "base/api.h"

// The name, or else the first one with a number that is free on this disk. The number is put in at this place; -1: at
// the end.
CLOUD_API QString freeLocalName(const QString& wanted, int place,
                                const std::function<bool(const QString& localName)>& isTaken);
