#pragma once
// The host's side of the library: its settings, the login and what is printed. One thread uses it.
#include <QJsonObject>
#include <QString>
#include <QTextStream>

#include "host/failure.h"

class Host {
public:
    struct Options {
        QString configFile;  // empty: CLOUD_CONFIG, else the user's own
        QString account;     // empty: CLOUD_ACCOUNT, else asked
    };
    explicit Host(const Options& options) : options(options) {}

    // How to reach the service, from the user's file or from a service that brings its own settings along.
    void loadSettings();
    void useService(const QJsonObject& settings);

    // The password comes from CLOUD_PASSWORD or is asked, never from the command line.
    void logIn();
    void logIn(const QString& account, const QString& password);

    void print(const QString& line) { out << line << Qt::endl; }

private:
    Options options;
    QTextStream out{stdout};
};
