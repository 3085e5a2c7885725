#include "platform/registry.h"

#include <QDeadlineTimer>
#include <QFile>
#include <QJsonDocument>
#include <QJsonObject>
#include <QStandardPaths>
#include <functional>
#include <thread>

#include "platform/filetruth.h"
#include "platform/movefile.h"
#include "platform/privacy.h"

namespace {
constexpr int longestTurnMs = 5000;
constexpr std::chrono::milliseconds betweenLooks{2};

QString storeFolder() {
    return QStandardPaths::writableLocation(QStandardPaths::GenericConfigLocation) + "/sorvelbrinta";
}
QString storePath() { return storeFolder() + "/registry.json"; }

// Removes backslashes at the end of a key, so that "A\B\" is the same key as "A\B".
QString normal(QString key) {
    while (key.endsWith('\\')) key.chop(1);
    return key;
}

enum class Store { Whole, Damaged, Unreadable };

// Reads the store; a missing file counts as an empty one. If the file exists but can't be read, its content may be
// fine, so change() must not replace it.
Store readStore(QJsonObject& store) {
    QFile file(storePath());
    if (!file.exists()) return Store::Whole;
    if (!file.open(QIODevice::ReadOnly)) return Store::Unreadable;
    const QByteArray text = file.readAll();
    if (file.error() != QFile::NoError) return Store::Unreadable;
    const QJsonDocument document = QJsonDocument::fromJson(text);
    store = document.object();
    return document.isObject() ? Store::Whole : Store::Damaged;
}

// Waits for the right to change the store. This process has it until `turn` is closed. The system can't limit the wait
// for a file's lock, so this tries again every two milliseconds.
bool waitForTurn(QFile& turn) {
    if (!openDirectly(turn)) return false;
    makePrivate(turn);  // else other users could lock the file for ever
    const QDeadlineTimer deadline(longestTurnMs);
    while (!takeForMyself(turn)) {
        if (deadline.hasExpired()) return false;
        std::this_thread::sleep_for(betweenLooks);
    }
    return true;
}

bool writeStore(const QJsonObject& store) {
    QSaveFile file(storePath());
    if (!file.open(QIODevice::WriteOnly)) return false;
    makePrivate(file);
    file.write(QJsonDocument(store).toJson());
    return commitWhole(file);
}

bool change(const QString& key, QString* setAside, const std::function<void(QJsonObject& values)>& edit) {
    if (!makePrivateFolder(storeFolder())) return false;
    QFile turn(storePath() + ".lock");
    if (!waitForTurn(turn)) return false;
    QJsonObject store;
    const Store found = readStore(store);
    if (found == Store::Unreadable) return false;
    if (found == Store::Damaged) {
        const QString kept = ::setAside(storePath());
        if (kept.isEmpty()) return false;
        if (setAside) *setAside = kept;
    }
    QJsonObject values = store[normal(key)].toObject();
    edit(values);
    store[normal(key)] = values;
    return writeStore(store);
}
}  // namespace

bool Registry::keyExists(const QString& key) {
    QJsonObject store;
    readStore(store);
    return store.contains(normal(key));
}

bool Registry::createKey(const QString& key, QString* setAside) {
    return keyExists(key) || change(key, setAside, [](QJsonObject&) {});
}

bool Registry::write(const QString& key, const QString& name, const QString& value, QString* setAside) {
    return change(key, setAside, [&](QJsonObject& values) { values[name] = value; });
}

QString Registry::read(const QString& key, const QString& name) {
    QJsonObject store;
    readStore(store);
    return store.value(normal(key)).toObject().value(name).toString();
}
