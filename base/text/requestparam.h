#pragma once
// Checks the JSON body of a request before it is sent.
#include <QString>

#include "base/api.h"

// Returns 0, or ParameterRefused if the service would refuse the body. This is so if it isn't a JSON object, is empty,
// or has a blank "name".
CLOUD_API int isRequestParamGood(const QString& body);
