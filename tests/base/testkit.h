#pragma once
#include <QFile>
#include <QStringList>
#include <QTemporaryDir>
#include <chrono>
#include <functional>
#include <thread>

#include "base/log.h"

// Waits for a condition that no event announces. Returns false after a minute; with the thread sanitizer, which makes
// tests slow, after three.
inline bool eventually(const std::function<bool()>& condition) {
#ifdef __SANITIZE_THREAD__
    constexpr std::chrono::minutes Limit(3);
#else
    constexpr std::chrono::minutes Limit(1);
#endif
    const auto end = std::chrono::steady_clock::now() + Limit;
    while (!condition()) {
        if (std::chrono::steady_clock::now() > end) return false;
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    return true;
}

// Collects what is logged while the object exists.
class LoggedLines {
public:
    explicit LoggedLines(level::Level lowest = level::info) {
        SpdlogBridge::getInstance().logToFile(m_dir.filePath("log"), lowest);
    }
    ~LoggedLines() { SpdlogBridge::getInstance().logToConsole(level::warning); }

    QString text() const {
        SpdlogBridge::getInstance().flush();
        QFile file(m_dir.filePath("log"));
        if (!file.open(QIODevice::ReadOnly)) return {};
        const QByteArray text = file.readAll();  // passed with its size, because a line may contain a zero byte
        return QString::fromUtf8(text.constData(), text.size());
    }
    QStringList all() const { return text().split('\n', Qt::SkipEmptyParts); }
    QStringList with(const QString& text) const { return all().filter(text); }

private:
    QTemporaryDir m_dir;
};
