// The service as a program of its own. It prints its addresses and runs until it gets SIGTERM, SIGINT or SIGHUP.
#include <signal.h>

#include <QCommandLineParser>
#include <QCoreApplication>
#include <QJsonDocument>
#include <QSaveFile>
#include <QTextStream>

#include "service/cloud.h"

static bool write(const QString& path, const QByteArray& bytes) {
    QSaveFile file(path);
    return file.open(QIODevice::WriteOnly) && file.write(bytes) == bytes.size() && file.commit();
}

// Returns the port that the user has given with this option. Without the option: 0, which stands for any free port.
static quint16 port(const QCommandLineParser& options, const QString& name) {
    if (!options.isSet(name)) return 0;
    bool isPort = false;
    const quint16 port = options.value(name).toUShort(&isPort);
    if (!isPort) throw std::runtime_error("--" + name.toStdString() + " takes a number up to 65535.");
    return port;
}

int main(int argc, char** argv) {
    QCoreApplication application(argc, argv);
    QCommandLineParser options;
    options.setApplicationDescription("A cloud service for tests.");
    options.addHelpOption();
    options.addOptions({{"folder", "Where the files' bytes are kept; a temporary folder by default.", "path"},
                        {"http", "Port for http; any free one by default.", "port"},
                        {"https", "Port for https; any free one by default.", "port"},
                        {"address", "The IPv4 address to listen on; 127.0.0.1 by default.", "address", "127.0.0.1"},
                        {"account", "An account and its password; may be given more than once.", "name:password"},
                        {"settings", "Write the client's network configuration for this service to a file.", "path"}});
    options.process(application);

    // Block these signals before the service starts its threads. So they wake sigwait() below, instead of ending the
    // process.
    sigset_t ending;
    sigemptyset(&ending);
    sigaddset(&ending, SIGTERM);
    sigaddset(&ending, SIGINT);
    // SIGHUP comes when the terminal is closed. nohup has it ignored: then the service goes on.
    struct sigaction hangup {};
    sigaction(SIGHUP, nullptr, &hangup);
    if (hangup.sa_handler != SIG_IGN) sigaddset(&ending, SIGHUP);
    pthread_sigmask(SIG_BLOCK, &ending, nullptr);

    QTextStream out(stdout), problems(stderr);
    try {
        Cloud service({options.value("folder"), port(options, "http"), port(options, "https"),
                       options.value("address").toLatin1()});
        for (const QString& account : options.values("account"))
            service.addAccount(account.section(':', 0, 0), account.section(':', 1));
        service.family("Home");
        service.group("Friends");
        const QByteArray settings = QJsonDocument(service.clientSettings()).toJson();
        if (options.isSet("settings") && !write(options.value("settings"), settings)) {
            problems << "Can't write " << options.value("settings") << Qt::endl;
            return 1;
        }
        out << "http     " << service.http() << "\nhttps    " << service.https() << "\ntrust    " << service.caFile()
            << "\naccount  " << Cloud::Account << "\npassword " << Cloud::Password
            << "\nfamily   Home\ngroup    Friends\nsafe     \"" << AccountDetails::SafeBoxPassword
            << "\" opens the safe box\n";
        if (const QString run = qEnvironmentVariable("CLOUD_RUN"); !run.isEmpty())
            out << "\nIn another terminal (Ctrl+C in this one ends the service, which forgets everything):\n\n"
                << "    export CLOUD_ACCOUNT=" << Cloud::Account << " CLOUD_PASSWORD='" << Cloud::Password << "'\n"
                << "    " << run << " host ls\n";
        out << Qt::flush;
        int signal = 0;
        sigwait(&ending, &signal);
    } catch (const std::exception& problem) {
        problems << problem.what() << Qt::endl;
        return 1;
    }
    return 0;
}
