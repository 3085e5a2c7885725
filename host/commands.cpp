#include <QLocale>

#include "account/accountmanager.h"
#include "host/command.h"
#include "net/pds/cloudpdsnet.h"
#include "service/cloud.h"

namespace {

QString readableSize(qint64 mebibytes) {
    if (mebibytes < 0) return "unknown";
    return QLocale::c().formattedDataSize(mebibytes << 20, 1, QLocale::DataSizeTraditionalFormat);
}

void login(Host& host, const QStringList&) {
    AccountManager* const manager = AccountManager::instance();
    host.print(QStringLiteral("Logged in as %1, user %2.")
                   .arg(manager->getCurrentAccount())
                   .arg(manager->getCurrentUserID()));
}

// Where the account's spaces are, asked once after a login; later requests find them with the account.
void fetchRoutes(const QString& account) {
    QVector<RouterAddr> routes;
    QString json;
    if (CloudPDSNet(account).getRoutePolicy(account, routes, json)) {
        throw Failure{Failure::General, "The service doesn't tell where the account's spaces are."};
    }
    AccountManager::instance()->setRoutes(account, routes);
}

void spaces(Host& host, const QStringList&) {
    struct Space {
        const char* module;
        const char* name;
    };
    static const Space all[] = {{"personal", "Personal disk"},
                                {"family", "Family spaces"},
                                {"shareGroup", "Groups"},
                                {"mount", "Mounted drive"}};

    AccountManager* const manager = AccountManager::instance();
    const QString account = manager->getCurrentAccount();
    fetchRoutes(account);
    for (const Space& space : all) {
        RouterAddr route;
        if (manager->getModuleHostFromUserDomain(space.module, route)) host.print(space.name);
    }
    const qint64 code = CloudPDSNet(account).getPersonalDisk(account, manager->getUserDomainId());
    if (code != 0)
        throw Failure{Failure::General, QStringLiteral("The disk's size can't be read: code %1").arg(code)};
    const AccountManager::DiskSizes disk = manager->personalDisk();
    host.print(QStringLiteral("%1 of %2 free").arg(readableSize(disk.free), readableSize(disk.total)));
}

// The other commands, against a service of our own.
void demo(Host& host, const QStringList&) {
    Cloud service;
    host.useService(service.clientSettings());
    host.logIn(Cloud::Account, Cloud::Password);
    for (const char* name : {"login", "spaces"}) {
        host.print(QStringLiteral("\n> %1").arg(name));
        findCommand(name)->run(host, {});
    }
}

}  // namespace

const QVector<Command>& allCommands() {
    static const QVector<Command> all{
        {"login", "", "log in and show the account", Command::Login, login},
        {"spaces", "", "show the account's spaces and how full the disk is", Command::Login, spaces},
        {"demo", "", "run the commands against a service that ends with the program", Command::Nothing, demo},
    };
    return all;
}

const Command* findCommand(const QString& name) {
    for (const Command& command : allCommands()) {
        if (name == QLatin1String(command.name)) return &command;
    }
    return nullptr;
}

bool Command::takes(int argumentCount) const {
    const QStringList words = QString(arguments).split(' ', Qt::SkipEmptyParts);
    const int optional = words.filter("[").size();
    return argumentCount >= words.size() - optional && argumentCount <= words.size();
}
