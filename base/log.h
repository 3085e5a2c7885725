#pragma once
// Writes the log. Each statement writes one line:
//
//     CLOUD_LOG(level::info) << " account = " << AccountDesensitization(account);
//     CLOUD_LOG_BAR(level::critical, "CLOUD", "Upload") << "|lsid=" << lsid;
//
// The values are collected in an SpdlogStream, which writes the line when it is destroyed at the end of the statement.
// If the level is disabled, these macros don't evaluate the values.
// Any thread may log at any time, but each stream belongs to one thread.
// Never log a token, password, session or secret. The functions in base/text/redact.h mask them.
#include <QAtomicInteger>
#include <QByteArray>
#include <QMap>
#include <QSharedPointer>
#include <QString>
#include <QStringList>
#include <memory>
#include <sstream>
#include <string>
#include <type_traits>

#include "base/api.h"

class QDateTime;
class QDir;
class QUrl;
class QVariant;

// The levels are those of the log library spdlog, so that a host that uses spdlog can pass its constants. This header
// declares their type itself, so a host that doesn't use spdlog needn't have its headers.
namespace spdlog {
namespace level {
enum level_enum : int;
}
}  // namespace spdlog
namespace level {
using Level = spdlog::level::level_enum;
constexpr Level debug{1}, info{2}, warning{3}, error{4}, critical{5}, off{6};
}  // namespace level

namespace logvalue {
CLOUD_API void write(std::ostream& out, const char* text);
CLOUD_API void write(std::ostream& out, const std::string& text);
CLOUD_API void write(std::ostream& out, const std::wstring& text);
CLOUD_API void write(std::ostream& out, const QString& text);
CLOUD_API void write(std::ostream& out, const QByteArray& bytes);
CLOUD_API void write(std::ostream& out, const QUrl& url);
CLOUD_API void write(std::ostream& out, const QDateTime& time);
CLOUD_API void write(std::ostream& out, const QVariant& value);
CLOUD_API void write(std::ostream& out, const QDir& dir);
CLOUD_API void write(std::ostream& out, const QStringList& list);
CLOUD_API void write(std::ostream& out, const QVector<QString>& list);
CLOUD_API void write(std::ostream& out, const QMap<QString, QString>& map);
CLOUD_API void write(std::ostream& out, const void* address);
CLOUD_API void write(std::ostream& out, bool value);
CLOUD_API void write(std::ostream& out, double value);

template <class T>
std::enable_if_t<std::is_integral_v<T> && !std::is_same_v<T, bool>> write(std::ostream& out, T value) {
    if constexpr (std::is_signed_v<T>)
        out << static_cast<long long>(value);
    else
        out << static_cast<unsigned long long>(value);
}
template <class T>
std::enable_if_t<std::is_enum_v<T>> write(std::ostream& out, T value) {
    out << static_cast<long long>(value);
}
template <class T>
void write(std::ostream& out, const QAtomicInteger<T>& value) {
    write(out, value.loadAcquire());
}
inline void write(std::ostream& out, const QAtomicInt& value) { write(out, value.loadAcquire()); }
template <class Record>
void write(std::ostream& out, const QSharedPointer<Record>& record) {
    write(out, !record.isNull());
}
}  // namespace logvalue

class CLOUD_API SpdlogStream {
public:
    SpdlogStream(level::Level lineLevel, bool isEnabled);
    SpdlogStream(SpdlogStream&&) noexcept = default;
    SpdlogStream& operator=(SpdlogStream&&) = delete;
    ~SpdlogStream();  // writes the line, unless it was moved to another stream

    template <class T>
    SpdlogStream& operator<<(const T& value) {
        if (m_enabled && m_buffer) logvalue::write(*m_buffer, value);
        return *this;
    }
    template <std::size_t N>
    SpdlogStream& operator<<(const char (&literal)[N]) {
        if (m_enabled && m_buffer) logvalue::write(*m_buffer, static_cast<const char*>(literal));
        return *this;
    }

    // These functions write the beginning of a line:
    // - at():    "[file:line] "
    // - cloud(): "[CLOUD]Class::method"
    // - bar():   "|Class::method|category|module"
    SpdlogStream&& at(const char* file, int line) &&;
    SpdlogStream&& cloud(const char* prettyFunction) &&;
    SpdlogStream&& bar(const char* prettyFunction, const char* category, const char* module) &&;

private:
    level::Level m_lineLevel;
    bool m_enabled;
    std::unique_ptr<std::ostringstream> m_buffer;
};

class CLOUD_API SpdlogBridge {
public:
    static SpdlogBridge& getInstance();
    SpdlogStream stream(level::Level lineLevel) { return SpdlogStream(lineLevel, isWritten(lineLevel)); }
    bool isWritten(level::Level lineLevel) const;  // false: lines of this level are dropped

    // logToFile() and logToConsole() choose where lines go. Until the host calls one of them, nothing is written:
    // standard error belongs to the host. If the file can't be opened, logToFile() returns false, and lines go where
    // they went before.
    // When a log file "cloud.log" reaches 32 MiB, it is renamed to "cloud.1.log" and replaces the older file of that
    // name.
    bool logToFile(const QString& path, level::Level lowest);
    void logToConsole(level::Level lowest);
    void flush();

private:
    friend class SpdlogStream;
    SpdlogBridge();
    ~SpdlogBridge() = delete;  // never destroyed: threads may still log while the process ends
    void write(level::Level lineLevel, std::string text);
    struct Sinks;
    std::unique_ptr<Sinks> m_sinks;
};

// Returns the stream, so that several statements can write one line. The values are evaluated even if the level is
// disabled.
#define CLOUD_LOG_LINE(lineLevel) SpdlogBridge::getInstance().stream(lineLevel).at(__FILE__, __LINE__)

// Both results of the "?:" below must be void. So `&` makes the log statement void, after all its `<<` have run.
struct LogStatement {
    void operator&(const SpdlogStream&) const {}
};
#define CLOUD_LOG_PLAIN(lineLevel) \
    !SpdlogBridge::getInstance().isWritten(lineLevel) ? void() : LogStatement() & CLOUD_LOG_LINE(lineLevel)
#define CLOUD_LOG(lineLevel) CLOUD_LOG_PLAIN(lineLevel).cloud(__PRETTY_FUNCTION__)
#define CLOUD_LOG_BAR(lineLevel, category, module) CLOUD_LOG_PLAIN(lineLevel).bar(__PRETTY_FUNCTION__, category, module)
