#include "host/login.h"

#include <QFile>
#include <QJsonDocument>
#include <QLockFile>
#include <QStandardPaths>
#include <QSysInfo>
#include <QUrl>
#include <QUuid>
#include <atomic>
#include <iostream>
#include <string>

#include "account/accountinterface.h"
#include "account/accountmanager.h"
#include "account/accountnetconfig.h"
#include "base/async/asynop.h"
#include "base/async/processend.h"
#include "base/db/dbbase.h"
#include "base/log.h"
#include "base/settings.h"
#include "disk/clouddiskmanager.h"
#include "host/failure.h"
#include "host/terminal.h"
#include "host/workplace.h"
#include "net/businesstype.h"
#include "net/cloudnetfactory.h"

namespace {

const char* const AccountVariable = "CLOUD_ACCOUNT";
const char* const PasswordVariable = "CLOUD_PASSWORD";
const char* const ConfigVariable = "CLOUD_CONFIG";

QString userFile(QStandardPaths::StandardLocation kind, const QString& name) {
    return ownFolder(QStandardPaths::writableLocation(kind)) + "/" + name;
}

// Returns the id by which the service distinguishes the machines of a user. The first call creates it.
QString deviceId() {
    SettingsSingleton* const settings = SettingsSingleton::instance();
    QString id = settings->getValue("deviceId").toString();
    if (id.isEmpty()) {
        id = QUuid::createUuid().toString(QUuid::Id128).toUpper();
        settings->setValue("deviceId", id);
    }
    return id;
}

QString askAccount() {
    QTextStream(stderr) << "Account: " << Qt::flush;
    std::string typed;  // not read by QTextStream, which would also take the next line: that is the password
    std::getline(std::cin, typed);
    return QString::fromLocal8Bit(typed.c_str()).trimmed();
}

Failure describe(const AccountLogin::LoginResult& result) {
    if (result.getNumCode() == AccountLogin::WrongPassword)
        return {Failure::LoginRefused, "Unknown account or wrong password."};
    if (result.getNumCode() == AccountLogin::AccountLocked) return {Failure::LoginRefused, "The account is locked."};
    if (result.undecided) {  // no answer came, or only the error page of a gateway
        return {Failure::ServiceUnreachable, "The service can't be reached: " + result.message};
    }
    return {Failure::General,
            QStringLiteral("The login failed with code %1: %2").arg(result.getNumCode()).arg(result.message)};
}

// Transfers are stored under the user's number, which another service may have given to somebody else. So each service
// has a folder of its own. The one that was used first has the common folder.
void chooseDataFolder(const QString& service) {
    SettingsSingleton* const settings = SettingsSingleton::instance();
    QString first = settings->getValue("firstService").toString();
    if (first.isEmpty()) {
        // Another process may be storing another service as the first one. This waits for that, and changeValue() then
        // finds that service in the file. It doesn't wait for ever: on some network drives, the lock of a killed process
        // stays.
        QLockFile turn(userFile(QStandardPaths::AppConfigLocation, "settings.json.lock"));
        turn.tryLock(10'000);
        settings->changeValue("firstService", [&](const QVariant& stored) {
            first = stored.toString().isEmpty() ? service : stored.toString();
            return first;
        });
    }
    if (first != service) DbBase::setDataFolder(DbBase::dataFolder() + '/' + service);
}

void useService(const QJsonObject& settings) {
    AccountNetConfig* const config = AccountNetConfig::instance();
    QString problem;
    if (!config->load(settings, &problem)) {
        throw Failure{Failure::BadSettings, "The service's settings can't be used: " + problem};
    }
    NetConfigValues values = config->values();
    // Call this before deviceId(). That may write the settings, too, and remove what another process has just stored.
    chooseDataFolder(QUrl(values.loginUrl).host());
    if (values.deviceId.isEmpty()) values.deviceId = deviceId();
    if (values.deviceInfo.isEmpty()) values.deviceInfo = QSysInfo::prettyProductName();
    if (values.clientVersion.isEmpty()) values.clientVersion = "1.0";
    config->set(values);
}

// Tells companions, such as the sync folder, of the login. This begins after a second, in the background. A short
// command such as "ls" has ended by then and isn't delayed.
void tellOthers() {
    AsynOp::run([] {
        if (!ProcessEnd::sleep(std::chrono::seconds(1))) return;
        CloudDiskManager::instance()->initAccount(currentAccount());
        CloudDiskManager::instance()->initSkin();
    });
}

std::atomic<bool> hasServiceAnswered{false};

// The login may wait half a minute for a silent service. Tells the user soon why nothing happens.
void tellOfSilence() {
    AsynOp::run([] {
        if (ProcessEnd::sleep(std::chrono::seconds(3)) && !hasServiceAnswered)
            terminal::warn("Waiting for the service to answer.");
    });
}

template <class Client>
Client existing(const Client& client) {
    if (!client) throw Failure{Failure::LoginRefused, "The service no longer accepts the login."};
    return client;
}

}  // namespace

void loadSettings(const Options& options) {
    const QString log = userFile(QStandardPaths::AppLocalDataLocation, "log");
    if (!SpdlogBridge::getInstance().logToFile(log, level::warning))
        terminal::warn("No log can be kept in " + log + ".");
    const QString own = userFile(QStandardPaths::AppConfigLocation, "settings.json");
    if (!SettingsSingleton::instance()->open(own)) {
        terminal::warn("Settings can't be kept in " + own + " and are forgotten at the end.");
    }

    QString path = options.configFile.isEmpty() ? qEnvironmentVariable(ConfigVariable) : options.configFile;
    if (path.isEmpty()) {
        path = userFile(QStandardPaths::AppConfigLocation, "service.json");
        if (!runScript().isEmpty() && !QFile::exists(path))
            throw Failure{
                Failure::BadSettings,
                QStringLiteral("No service is known. Start one in another terminal: %1 service").arg(runScript())};
    }
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly)) {
        throw Failure{Failure::BadSettings,
                      QStringLiteral("The settings file %1 can't be read: %2").arg(path, file.errorString()),
                      {QStringLiteral("Name another one with --config or %1.").arg(ConfigVariable)}};
    }
    QJsonParseError error;
    const QJsonDocument document = QJsonDocument::fromJson(file.readAll(), &error);
    if (!document.isObject()) {
        const QString reason = document.isNull() ? error.errorString() : "it holds no object";
        throw Failure{Failure::BadSettings, QStringLiteral("The settings file %1 is damaged: %2").arg(path, reason)};
    }
    useService(document.object());
}

QString accountOf(const Options& options) {
    static QString typed;
    QString account = options.account.isEmpty() ? qEnvironmentVariable(AccountVariable) : options.account;
    if (account.isEmpty() && typed.isEmpty()) typed = askAccount();
    if (account.isEmpty()) account = typed;
    if (account.isEmpty()) throw Failure{Failure::BadUsage, "No account was given."};
    return account;
}

void logIn(const Options& options) {
    const QString account = accountOf(options);
    const QString password = terminal::askPassword(PasswordVariable, QStringLiteral("Password of %1: ").arg(account));
    if (password.isEmpty()) throw Failure{Failure::BadUsage, "No password was given."};

    AccountLogin::LoginResult result;
    AccountLogin::AccountData record;
    record.password = password;
    tellOfSilence();
    const bool isLoggedIn = AccountInterface::loginAccount(account, result, record, "cloud-host", true);
    hasServiceAnswered = true;
    if (!isLoggedIn) throw describe(result);
    if (AccountManager::instance()->getCurrentUserRouterAddr().isEmpty())
        throw Failure{Failure::General, "The service doesn't tell where the account's spaces are."};
    tellOthers();
}

QString currentAccount() { return AccountManager::instance()->getCurrentAccount(); }

QSharedPointer<CloudNetBase> classicClient(int businessType) {
    return existing(CloudNetFactory::create(currentAccount(), businessType, {}));
}

QSharedPointer<CloudNetPDSBase> mountClient() {
    return existing(CloudNetFactory::mountCreate(currentAccount(), PersonalSpace, {}));
}

QSharedPointer<CloudNetPDSBase> pdsClient(int businessType, const QString& session) {
    return existing(CloudNetFactory::pdsCreate(currentAccount(), businessType, session));
}
