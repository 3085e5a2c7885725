#pragma once
// The log: one statement, one line.
//
//     CLOUD_LOG(level::info) << " account = " << AccountDesensitization(account);
//     CLOUD_LOG_BAR(level::critical, "CLOUD", "Upload") << "|lsid=" << lsid;
//
// A line is collected in a stream object and written when that object dies at the end of the statement.
// At a disabled level the values aren't even looked at. Any thread may log at any time; a stream belongs to one thread.
// Never pass a token, password, session or key; see base/text/redact.h for what masks them.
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

// The log library's own levels, so that a host which uses it can pass its constants. Only announced here: nobody else
// needs the library's headers.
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
    ~SpdlogStream();  // writes the line, once, whichever object holds the buffer by then

    template <class T>
    SpdlogStream& operator<<(const T& value) {
        if (enabled && buffer) logvalue::write(*buffer, value);
        return *this;
    }
    template <std::size_t N>
    SpdlogStream& operator<<(const char (&literal)[N]) {
        if (enabled && buffer) logvalue::write(*buffer, static_cast<const char*>(literal));
        return *this;
    }

    // "[file:line] " and the function that logs, "Class::method".
    SpdlogStream&& at(const char* file, int line) &&;
    SpdlogStream&& cloud(const char* prettyFunction) &&;
    SpdlogStream&& bar(const char* prettyFunction, const char* category, const char* module) &&;

private:
    level::Level lineLevel;
    bool enabled;
    std::unique_ptr<std::ostringstream> buffer;
};

class CLOUD_API SpdlogBridge {
public:
    static SpdlogBridge& getInstance();
    SpdlogStream stream(level::Level lineLevel) { return SpdlogStream(lineLevel, isWritten(lineLevel)); }
    bool isWritten(level::Level lineLevel) const;  // for lines whose pieces are costly to make

    // Where lines go: nowhere until the host says it, since the standard error is the host's own.
    // A file that can't be opened leaves the old target in place and gives false. One that has grown to
    // 32 MiB goes on under a name with ".1", in the place of the one before it.
    bool logToFile(const QString& path, level::Level lowest);
    void logToConsole(level::Level lowest);
    void flush();

private:
    friend class SpdlogStream;
    SpdlogBridge();
    ~SpdlogBridge() = delete;  // lines may still come while the process ends
    void write(level::Level lineLevel, std::string text);
    struct Sinks;
    std::unique_ptr<Sinks> sinks;
};

// A line that is put together in several steps, or elsewhere.
#define CLOUD_LOG_LINE(lineLevel) SpdlogBridge::getInstance().stream(lineLevel).at(__FILE__, __LINE__)

struct LogStatement {  // its operator takes all that is shifted into the stream
    void operator&(const SpdlogStream&) const {}
};
#define CLOUD_LOG_PLAIN(lineLevel) \
    !SpdlogBridge::getInstance().isWritten(lineLevel) ? void() : LogStatement() & CLOUD_LOG_LINE(lineLevel)
#define CLOUD_LOG(lineLevel) CLOUD_LOG_PLAIN(lineLevel).cloud(__PRETTY_FUNCTION__)
#define CLOUD_LOG_BAR(lineLevel, category, module) CLOUD_LOG_PLAIN(lineLevel).bar(__PRETTY_FUNCTION__, category, module)
