#include "base/settings.h"

#include <QFileInfo>
#include <QJsonDocument>
#include <QJsonObject>
#include <QMutexLocker>

#include "base/log.h"
#include "platform/filetruth.h"
#include "platform/movefile.h"
#include "platform/privacy.h"

template class Singleton<SettingsSingleton>;

// Reads the settings. A missing file gives no values. Returns false if the file can't be used: its folder can't be
// made, it can't be read, or it is damaged and can't be renamed.
static bool load(const QString& path, QVariantMap& values) {
    QFile file(path);
    if (!file.exists()) {
        if (makeMissingFolder(QFileInfo(path).absolutePath())) return true;
        CLOUD_LOG(level::error) << " can't make the folder of the settings, path = " << path;
        return false;
    }
    makePrivate(path);
    const QByteArray text = file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
    if (file.error() != QFile::NoError) {
        CLOUD_LOG(level::error) << " can't read the settings, path = " << path << ", err = " << file.errorString();
        return false;
    }
    const QJsonDocument document = QJsonDocument::fromJson(text);
    values = document.object().toVariantMap();
    if (document.isObject()) return true;
    const QString kept = setAside(path);
    CLOUD_LOG(level::error) << " the settings are damaged, path = " << path
                            << (kept.isEmpty() ? ", couldn't be moved away" : ", kept as ") << kept;
    return !kept.isEmpty();
}

bool SettingsSingleton::open(const QString& newPath) {
    QMutexLocker oneWriter(&m_writing);
    QVariantMap loaded;
    const bool usable = load(newPath, loaded);
    QMutexLocker lock(&m_mutex);
    m_path = usable ? newPath : QString();
    m_values.swap(loaded);
    m_unsaved.clear();
    return usable;
}

QVariant SettingsSingleton::getValue(const QString& key, const QVariant& defaultValue) const {
    QMutexLocker lock(&m_mutex);
    return m_values.value(key, defaultValue);
}

QVariant SettingsSingleton::getValue(const QString& key, bool, const QVariant& defaultValue) const {
    return getValue(key, defaultValue);
}

bool SettingsSingleton::setValue(const QString& key, const QVariant& value, bool) {
    return changeValue(key, [&](const QVariant&) { return value; });
}

bool SettingsSingleton::changeValue(const QString& key, const std::function<QVariant(const QVariant&)>& change) {
    QMutexLocker oneWriter(&m_writing);
    QVariantMap stored;
    if (!m_path.isEmpty()) load(m_path, stored);
    QMutexLocker lock(&m_mutex);
    QVariantMap newest = m_values;
    newest.insert(stored);
    newest.insert(m_unsaved);
    m_values[key] = m_unsaved[key] = newest[key] = change(newest.value(key));
    lock.unlock();
    const bool isSaved = save(newest);
    if (isSaved) m_unsaved.clear();
    return isSaved;
}

bool SettingsSingleton::save(const QVariantMap& values) {
    if (m_path.isEmpty()) return true;
    QSaveFile file(m_path);
    const QByteArray text = QJsonDocument(QJsonObject::fromVariantMap(values)).toJson();
    const bool isOpen = file.open(QIODevice::WriteOnly);
    makePrivate(file);
    if (isOpen && file.write(text) == text.size() && commitWhole(file)) return true;
    CLOUD_LOG(level::error) << " can't store the settings, path = " << m_path << ", err = " << file.errorString();
    return false;
}
