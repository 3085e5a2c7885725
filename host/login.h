#pragma once
// What the library needs before a command can use it: settings and a login.
#include "net/classic/cloudnetbase.h"
#include "net/pds/cloudnetpdsbase.h"

// What the user can say with every command.
struct Options {
    QString configFile;  // empty: CLOUD_CONFIG, else the user's own
    QString account;     // empty: CLOUD_ACCOUNT, else asked
    QString space;       // that commands work in
    bool trouble;        // the demo's service makes trouble
};

void loadSettings(const Options&);
QString accountOf(const Options&);  // whom the user means; he is asked at most once
// The password comes from CLOUD_PASSWORD or is asked, never from the command line.
void logIn(const Options&);

// ---- Of the account that is logged in
QString currentAccount();
// For requests to one of its spaces.
QSharedPointer<CloudNetBase> classicClient(int businessType);
QSharedPointer<CloudNetPDSBase> pdsClient(int businessType, const QString& session);
QSharedPointer<CloudNetPDSBase> mountClient();
