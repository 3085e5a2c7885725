#pragma once
// Whether the service could do anything with a request's JSON body.
#include <QString>

#include "base/api.h"

// 0, or the code with which the service would refuse it: it takes no blank name.
CLOUD_API int isRequestParamGood(const QString& body);
