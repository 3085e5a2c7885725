// cloud-host: the cloud drive from a shell.
#include <QCommandLineParser>
#include <QCoreApplication>
#include <QTextCodec>

#include "base/async/processend.h"
#include "host/command.h"
#include "host/notifications.h"
#include "host/spaces.h"
#include "host/terminal.h"

namespace {

QString commandList() {
    QString text = "Commands:";
    for (const Command& command : allCommands()) {
        const QString call = QStringLiteral("%1 %2").arg(command.name, command.arguments).trimmed();
        text += QStringLiteral("\n  %1 %2").arg(call, -30).arg(command.summary);
    }
    return text +
           "\n\nAccount and password are asked for, or taken from the environment variables CLOUD_ACCOUNT "
           "and "
           "CLOUD_PASSWORD.";
}

void run(const QCommandLineParser& parser) {
    QStringList arguments = parser.positionalArguments();
    if (arguments.isEmpty()) throw Failure{Failure::BadUsage, "Say what to do. " + commandList()};
    const QString name = arguments.takeFirst();
    const Command* const command = findCommand(name);
    if (!command)
        throw Failure{Failure::BadUsage,
                      QStringLiteral("There is no command \"%1\". ").arg(name) + commandList()};
    if (!command->takes(arguments.size())) {
        throw Failure{Failure::BadUsage,
                      QStringLiteral("Usage: %1 %2").arg(command->name, command->arguments)};
    }

    Host host(
        {parser.value("config"), parser.value("account"), parser.value("space"), parser.isSet("trouble")});
    printNotifications();
    if (command->needs != Command::Nothing) host.loadSettings();
    if (command->needs == Command::Login) host.logIn();
    command->run(host, arguments);
}

}  // namespace

int main(int argc, char** argv) {
    QCoreApplication application(argc, argv);
    // Names of files are UTF-8 here whatever the locale says; in the "C" locale every other letter would
    // become "?", and different names one.
    QTextCodec::setCodecForLocale(QTextCodec::codecForName("UTF-8"));
    QCoreApplication::setApplicationName("cloud-host");

    QCommandLineParser parser;
    parser.setApplicationDescription("The cloud drive from a shell.\n\n" + commandList());
    parser.addHelpOption();
    parser.addOptions(
        {{"config", "How to reach the service, a JSON file; else CLOUD_CONFIG names it.", "file"},
         {"account", "Whom to log in; else CLOUD_ACCOUNT says it, or it is asked for.", "name"},
         {"space", "Where to work: " + spaceWords() + ".", "space", "personal"},
         {"trouble", "With demo: the service cuts connections and lets addresses expire."}});
    parser.addPositionalArgument("command", "What to do.");
    parser.process(application);
    int code = 0;
    try {
        run(parser);
    } catch (const Failure& failure) {
        Terminal::instance().warn(failure.message);
        code = failure.code;
    }
    ProcessEnd::begin();  // what the library has in hand stops where it can go on, and is written down
    return code;
}
