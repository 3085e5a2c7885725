#pragma once
// The client's settings: one JSON file, read once, written atomically after each change.
//
// getValue and setValue may be called from any thread. A damaged file is kept beside the new one under a
// name of its own and logged; the defaults then hold. Without open() the settings live in memory only.
#include <QMutex>
#include <QVariant>
#include <functional>

#include "base/api.h"
#include "core/singleton.h"

class CLOUD_API SettingsSingleton : public Singleton<SettingsSingleton> {
    friend class Singleton<SettingsSingleton>;

public:
    // False when the file can't be used; it is then left alone, and the settings live in memory.
    bool open(const QString& path);

    // With two arguments the second one is the default, whatever its type.
    QVariant getValue(const QString& key, const QVariant& defaultValue = {}) const;
    QVariant getValue(const QString& key, bool, const QVariant& defaultValue) const;

    // False when the value couldn't be stored; it still holds until the process ends.
    bool setValue(const QString& key, const QVariant& value, bool = false);
    // For a value that others may change at the same time: gets the present one, gives the new one, and calls
    // nothing here meanwhile.
    bool changeValue(const QString& key, const std::function<QVariant(const QVariant&)>& change);

protected:
    SettingsSingleton() = default;
    virtual ~SettingsSingleton() = default;

private:
    bool save();

    mutable QMutex mutex;  // guards path and values; the file is written outside it
    QMutex writing;        // one writer at a time, each writing the newest values; taken before the other
    QString path;
    QVariantMap values;
};
