#pragma once
// The host's side of the library: its settings, the login and what is printed. One thread uses it.
#include <QJsonObject>
#include <QString>

#include "host/failure.h"

class Host {
public:
    struct Options {
        QString configFile;  // empty: CLOUD_CONFIG, else the user's own
        QString account;     // empty: CLOUD_ACCOUNT, else asked
        QString space = "personal";
        bool trouble = false;  // the demo's service makes trouble
    };
    explicit Host(const Options& options) : options(options) {}
    const Options options;
    QString space = options.space;  // that commands work in

    // How to reach the service, from the user's file or from a service that brings its own settings along.
    void loadSettings();
    void useService(const QJsonObject& settings);

    // The password comes from CLOUD_PASSWORD or is asked, never from the command line.
    void logIn();
    void logIn(const QString& account, const QString& password);

    QString account() const;  // the one that is logged in

    void print(const QString& line);
};
