#pragma once
// Loads the settings and logs in.
#include "net/classic/cloudnetbase.h"
#include "net/pds/cloudnetpdsbase.h"

// The options that the user has typed, such as --account.
struct Options {
    QString configFile;  // if empty, CLOUD_CONFIG names it, or else it is service.json among the user's settings
    QString account;     // if empty, CLOUD_ACCOUNT names it, or else the program asks
    QString space;       // where the command works, such as "family:Home"
    bool trouble;        // only for "demo": the service cuts connections and lets addresses expire
};

void loadSettings(const Options&);
QString accountOf(const Options&);  // as the option or CLOUD_ACCOUNT says; else asks the user, but only once
// Takes the password from CLOUD_PASSWORD or asks for it. It never stands on the command line, where others could see
// it.
void logIn(const Options&);

// ---- The account that is logged in
QString currentAccount();
// These return the client for requests to a space. They throw a Failure if the login has expired and a new one fails.
QSharedPointer<CloudNetBase> classicClient(int businessType);
QSharedPointer<CloudNetPDSBase> pdsClient(int businessType, const QString& session);
QSharedPointer<CloudNetPDSBase> mountClient();
