#pragma once
// The skin configuration service: requests that carry no login but a signature made with the client's key.
#include <QVector>

#include "base/records/changeskininfo.h"

namespace skinservice {

// Adds the skins that the answer holds, also when its code is no success. 0, -1 or the transport's code.
qint64 querySkins(const QString& account, QVector<ChangeSkinInfo>& skins);
// 0: not grey. Set whenever an answer could be read.
qint64 queryGreyStatus(int& status);

}  // namespace skinservice
