// cloud-host: the cloud drive from a shell.
#include <QCommandLineParser>
#include <QCoreApplication>
#include <QFileInfo>
#include <QMap>
#include <QTextCodec>

#include "base/async/guarded.h"
#include "base/async/processend.h"
#include "base/host/hooks.h"
#include "base/records/notify.h"
#include "host/classictasks.h"
#include "host/command.h"
#include "host/failure.h"
#include "host/spaces.h"
#include "host/terminal.h"
#include "platform/directory.h"

namespace {

QStringList commandList() {
    QStringList lines{"Commands:"};
    for (const Command& command : allCommands()) {
        const QString call = QStringLiteral("%1 %2").arg(command.name, command.arguments).trimmed();
        lines << QStringLiteral("  %1 %2").arg(call, -30).arg(command.summary);
    }
    return lines
           << QString()
           << "\"--space family:Home\" before the command works in the family Home; \"spaces\" lists what you have."
           << "Of several names after \"put\" and \"get\" the last one says where to: \"put * /\", \"get a b .\""
           << "Account and password are asked for, or taken from the environment variables CLOUD_ACCOUNT "
              "and CLOUD_PASSWORD.";
}

// Prints those events of the library that matter in a shell. The others are for hosts with windows. How transfers end
// isn't taken from events but from the lists of transfers.
void printNotifications() {
    HostHooks hooks;
    hooks.execNotify = [](NotifyType, int event, void* payload) {
        if (event == EventAnswer) classictasks::hear(*static_cast<H5ResponseGeneral*>(payload));
        static const QMap<int, QString> known{
            {EventLoginExpired, "the login has expired, please log in again"},
            {EventPageNotOpened, "a web page can't be opened"},
            {EventTokenInvalid, "the service refused the login"},
        };
        static cloudcore::Guarded<QMap<int, bool>> told;  // prints an event once, as it may come for each of many files
        if (!known.contains(event)) return;
        if (const auto events = told.hold(); std::exchange(events.value[event], true)) return;
        terminal::warn("notice: " + known[event]);
    };
    installHostHooks(hooks);
}

// Refuses a word that looks like an option but is also the name of a file here. For example, the shell replaces the "*"
// of "put *" by the names of all files. If a file is called "-h", the program would only print its help, and the user
// might believe that all files were uploaded.
void refuseFilesLikeOptions(const QStringList& words) {
    for (const QString& word : words) {
        if (word == "--") return;
        if (word.size() > 1 && word.startsWith('-') && QFileInfo::exists(word))
            throw Failure{Failure::BadUsage,
                          word + " is here, and may be meant. Names that begin with \"-\" stand after \"--\"."};
    }
}

void run(const QCommandLineParser& parser) {
    QStringList arguments = parser.positionalArguments();
    if (arguments.isEmpty()) throw Failure{Failure::BadUsage, "Say what to do.", commandList()};
    const QString name = arguments.takeFirst();
    const Command* const command = findCommand(name);
    if (!command)
        throw Failure{Failure::BadUsage,
                      QStringLiteral("There is no command \"%1\".").arg(name),
                      {quotedCommand("--help") + " lists them."}};
    if (!command->takes(arguments.size())) {
        throw Failure{Failure::BadUsage,
                      QStringLiteral("Usage: %1 %2 %3").arg(programName(), command->name, command->arguments)};
    }
    if (arguments.contains(QString()))  // from an unset variable of a script; an empty path would mean the whole space
        throw Failure{Failure::BadUsage, "One of the names is empty."};

    const Options options{parser.value("config"), parser.value("account"), parser.value("space"),
                          parser.isSet("trouble")};
    printNotifications();
    if (command->needs != Command::Nothing) loadSettings(options);
    if (command->needs == Command::Login) logIn(options);
    command->run(options, arguments);
}

}  // namespace

int main(int argc, char** argv) {
    QCoreApplication application(argc, argv);
    // Reads and writes names of files as UTF-8, whatever encoding the locale has. An encoding such as ISO-8859-1 lacks
    // most letters. They would become "?", and two names could become the same.
    QTextCodec::setCodecForLocale(QTextCodec::codecForName("UTF-8"));
    QCoreApplication::setApplicationName("cloud-host");
    QByteArray name = programName().toLocal8Bit();
    argv[0] = name.data();  // the help prints this name

    QCommandLineParser parser;
    parser.setApplicationDescription("The cloud drive from a shell.\n\n" + commandList().join('\n'));
    parser.addHelpOption();
    parser.addOptions({{"config", "How to reach the service, a JSON file; else CLOUD_CONFIG names it.", "file"},
                       {"account", "Whom to log in; else CLOUD_ACCOUNT says it, or it is asked for.", "name"},
                       {"space", "Where to work: " + spaceWords() + ".", "space", "personal"},
                       {"trouble", "With demo: the service cuts connections and lets addresses expire."}});
    parser.addPositionalArgument("command", "What to do.");
    int code = 0;
    try {
        // Don't use application.arguments(): Qt drops an invisible mark (U+FEFF) at the beginning of a name, and the
        // result may be the name of another file. See decodedName().
        QStringList words;
        for (int i = 0; i < argc; ++i) words << decodedName(argv[i]);
        refuseFilesLikeOptions(words.mid(1));
        if (!parser.parse(words))
            throw Failure{Failure::BadUsage, parser.errorText(), {quotedCommand("--help") + " lists the options."}};
        parser.process(words);
        run(parser);
    } catch (const Failure& failure) {
        terminal::warn(QStringList{failure.message} + failure.help);
        code = failure.code;
    }
    if (!terminal::hasPrintedAll()) {
        terminal::warn("Not everything could be printed.");
        if (code == 0) code = Failure::General;
    }
    ProcessEnd::begin();  // stops the library's work and stores how far it is, so that transfers can go on later
    return code;
}
