#pragma once
// The client's settings: one JSON file, read once, written atomically after each change.
//
// getValue and setValue may be called from any thread. A damaged file is kept beside the new one under a
// name of its own and logged; the defaults then hold. Without open() the settings live in memory only.
#include <QMutex>
#include <QVariant>

#include "core/singleton.h"

class SettingsSingleton : public Singleton<SettingsSingleton> {
    friend class Singleton<SettingsSingleton>;

public:
    bool open(const QString& path);

    QVariant getValue(const QString& key, bool = false, const QVariant& defaultValue = {}) const;
    bool setValue(const QString& key, const QVariant& value, bool = false);

protected:
    SettingsSingleton() = default;
    virtual ~SettingsSingleton() = default;

private:
    mutable QMutex mutex;  // guards path and values; the file is written outside it
    QMutex writing;        // one writer at a time, each writing the newest values
    QString path;
    QVariantMap values;
};
