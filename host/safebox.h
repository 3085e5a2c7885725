#pragma once
// Opens the account's safe box: what the host's page does of it, which the library leaves to the host.
#include <QString>

// The session that requests for its files carry. The password comes from CLOUD_SAFE_PASSWORD or is asked.
// A wrong one is a Failure.
QString openSafeBox();
