#include "platform/registry.h"

#include <QDir>
#include <QFile>
#include <QJsonDocument>
#include <QJsonObject>
#include <QLockFile>
#include <QStandardPaths>
#include <functional>

#include "platform/filetruth.h"

namespace {
constexpr int longestTurnMs = 5000;

QString storeFolder() {
    return QStandardPaths::writableLocation(QStandardPaths::GenericConfigLocation) + "/sorvelbrinta";
}
QString storePath() {
    return storeFolder() + "/registry.json";
}

// Key paths may be written with or without a closing backslash.
QString normal(QString key) {
    while (key.endsWith('\\')) key.chop(1);
    return key;
}

// False when the file is there but can't be read or understood: then nothing may take its place.
bool readStore(QJsonObject& store) {
    QFile file(storePath());
    if (!file.exists()) return true;
    if (!file.open(QIODevice::ReadOnly)) return false;
    const QJsonDocument document = QJsonDocument::fromJson(file.readAll());
    store = document.object();
    return document.isObject();
}

bool writeStore(const QJsonObject& store) {
    QSaveFile file(storePath());
    if (!file.open(QIODevice::WriteOnly)) return false;
    file.setPermissions(QFile::ReadOwner | QFile::WriteOwner);
    file.write(QJsonDocument(store).toJson());
    return commitWhole(file);
}

bool change(const QString& key, const std::function<void(QJsonObject& values)>& edit) {
    if (!QDir().mkpath(storeFolder())) return false;
    QLockFile turn(storePath() + ".lock");
    if (!turn.tryLock(longestTurnMs)) return false;
    QJsonObject store;
    if (!readStore(store)) return false;
    QJsonObject values = store[normal(key)].toObject();
    edit(values);
    store[normal(key)] = values;
    return writeStore(store);
}
}  // namespace

bool Registry::keyExists(const QString& key) {
    QJsonObject store;
    return readStore(store) && store.contains(normal(key));
}

bool Registry::createKey(const QString& key) {
    return keyExists(key) || change(key, [](QJsonObject&) {});
}

bool Registry::write(const QString& key, const QString& name, const QString& value) {
    return change(key, [&](QJsonObject& values) { values[name] = value; });
}

QString Registry::read(const QString& key, const QString& name) {
    QJsonObject store;
    readStore(store);
    return store[normal(key)].toObject()[name].toString();
}
