#pragma once
// Keeps the client's settings in one JSON file. open() reads the file, and each change writes it atomically. If
// another process has changed the file, the next change here keeps its values. getValue() returns them only after open().
//
// Any thread may read and change settings. If the file is damaged, open() tries to rename it, and all settings have
// their default values again. Without open(), the settings exist only in memory.
#include <QMutex>
#include <QVariant>
#include <functional>

#include "base/api.h"
#include "core/singleton.h"

class CLOUD_API SettingsSingleton : public Singleton<SettingsSingleton> {
    friend class Singleton<SettingsSingleton>;

public:
    // Returns false if the file can't be used. Then it stays as it is, and the settings exist only in memory.
    bool open(const QString& path);

    // Return the value, or defaultValue if the setting is missing. The parameter without a name has no effect. Careful:
    // in getValue(key, false), false is the default value.
    QVariant getValue(const QString& key, const QVariant& defaultValue = {}) const;
    QVariant getValue(const QString& key, bool, const QVariant& defaultValue) const;

    // Returns false if the file can't be written: the value is then only in memory. The last parameter has no effect.
    bool setValue(const QString& key, const QVariant& value, bool = false);
    // Replaces a value by what change(old value) returns, in one step: no change by another thread gets lost. change()
    // must not use the settings, because the mutex is locked while it runs.
    bool changeValue(const QString& key, const std::function<QVariant(const QVariant&)>& change);

protected:
    SettingsSingleton() = default;
    virtual ~SettingsSingleton() = default;

private:
    bool save(const QVariantMap& values);  // the caller holds m_writing

    mutable QMutex m_mutex;  // guards m_values; unlocked while the file is written
    QMutex m_writing;        // guards the file and the other members; locked before m_mutex
    QString m_path;
    QVariantMap m_values;
    QVariantMap m_unsaved;  // changes that the file lacks, because writing has failed
};
extern template class Singleton<SettingsSingleton>;
