#pragma once
// Opens the account's safe box. The library has no function for this.
#include <QString>

// Takes the password from CLOUD_SAFE_PASSWORD or asks for it. Returns the session, which every request for files of the
// safe box needs. Throws a Failure if the password is wrong.
QString openSafeBox();
