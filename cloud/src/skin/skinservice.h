#pragma once
// Requests to the service that offers skins and switches grey mode. They need no login, but a signature with the
// client's secret.
#include <QVector>

#include "base/records/changeskininfo.h"

namespace skinservice {

// Adds the skins in the service's answer, even if the answer has an error code. Returns 0, or an error such as
// net::Unusable.
qint64 querySkins(const QString& account, QVector<ChangeSkinInfo>& skins);
// Asks whether grey mode is on; status 0 means no. status is set whenever the answer can be read, even if it has an
// error code.
qint64 queryGreyStatus(int& status);

}  // namespace skinservice
