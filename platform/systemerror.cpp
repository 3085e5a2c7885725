/*
 * Wraps errno and the standard library's texts for its values.
 */
#include "platform/systemerror.h"

#include <cerrno>
#include <system_error>

int lastSystemError() { return errno; }

QString systemErrorText(int number) { return QString::fromStdString(std::generic_category().message(number)); }
