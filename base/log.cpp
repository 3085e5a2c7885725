/*
 * Turns streamed values into single log lines and hands them to spdlog. An SpdlogStream collects a
 * line in its buffer, with the logvalue functions as the text form of each type, and its
 * destructor passes the whole line to the one SpdlogBridge. The bridge masks secrets and line
 * breaks, then writes to the current logger. logToFile() and logToConsole() replace that logger,
 * also while other threads write; before the first of them succeeds, the lowest level is off and
 * the logger has no sink.
 */
#include "base/log.h"

#include <QDateTime>
#include <QDir>
#include <QFileInfo>
#include <QUrl>
#include <QVariant>
#include <QVector>
#include <atomic>
#include <cstring>
#include <locale>
#include <mutex>

#include <spdlog/sinks/rotating_file_sink.h>
#include <spdlog/sinks/stdout_sinks.h>
#include <spdlog/spdlog.h>

#include "base/text/redact.h"
#include "platform/privacy.h"

namespace logvalue {
// A null pointer adds nothing to the line.
void write(std::ostream& out, const char* text) {
    if (text) out.write(text, static_cast<std::streamsize>(std::strlen(text)));
}
void write(std::ostream& out, const std::string& text) {
    out.write(text.data(), static_cast<std::streamsize>(text.size()));
}
void write(std::ostream& out, const QByteArray& bytes) { out.write(bytes.constData(), bytes.size()); }
void write(std::ostream& out, const QString& text) { write(out, text.toUtf8()); }
void write(std::ostream& out, const std::wstring& text) { write(out, QString::fromStdWString(text)); }
void write(std::ostream& out, const QUrl& url) { write(out, url.toString()); }
void write(std::ostream& out, const QDateTime& time) { write(out, time.toString(Qt::TextDate)); }
void write(std::ostream& out, const QVariant& value) { write(out, value.toString()); }
void write(std::ostream& out, const QDir& dir) { write(out, dir.path()); }
void write(std::ostream& out, const QStringList& list) { write(out, list.join(",")); }
void write(std::ostream& out, const QVector<QString>& list) { write(out, QStringList(list.toList())); }
// Pairs come in key order: a=1 and b=2 give "a: 1,b: 2".
void write(std::ostream& out, const QMap<QString, QString>& map) {
    QStringList pairs;
    for (auto it = map.begin(); it != map.end(); ++it) pairs << it.key() + ": " + it.value();
    write(out, pairs);
}
void write(std::ostream& out, const void* address) { out << address; }
void write(std::ostream& out, bool value) { out << (value ? '1' : '0'); }
// The stream's default precision applies, six significant digits: 1234567.0 appears as
// 1.23457e+06.
void write(std::ostream& out, double value) { out << value; }
}  // namespace logvalue

namespace {
constexpr std::size_t longestFile = 32 << 20;
constexpr std::size_t olderFiles = 1;

// Shortens "virtual int ns::Class::method(int) const" to "ns::Class::method".
std::string functionName(const char* prettyFunction) {
    std::string name(prettyFunction);
    // GCC appends template arguments as " [with T = int]". They go first, since they may contain
    // parentheses that would mislead the search below.
    name = name.substr(0, name.find(" [with "));
    // Inside a lambda, the name of the enclosing function is kept: "void ns::f(int)::<lambda()>"
    // is cut to "void ns::f(int)" and ends as "ns::f::<lambda>::operator ()".
    const auto lambda = name.find("::<lambda");
    if (lambda != std::string::npos) name = name.substr(0, lambda);
    // Searches backwards for the parenthesis that opens the parameter list. Counting depth skips
    // nested ones: in "void f(void (*)(int))" the depth returns to 0 only at the first "(".
    // Without parentheses, the name reaches to the end.
    int depth = 0;
    std::size_t end = name.size();
    for (std::size_t i = name.size(); i-- > 0;) {
        if (name[i] == ')') ++depth;
        if (name[i] == '(' && --depth == 0) {
            end = i;
            break;
        }
    }
    // Goes back to the end of the return type. Spaces, "*" and "&" between angle brackets belong
    // to the name, as in "ns::Map<int, long>::find".
    std::size_t begin = end;
    for (int angle = 0; begin > 0; --begin) {
        const char c = name[begin - 1];
        if (c == '>') ++angle;
        if (c == '<') --angle;
        if (angle == 0 && (c == ' ' || c == '*' || c == '&')) break;
    }
    name = name.substr(begin, end - begin);
    if (lambda != std::string::npos) name += "::<lambda>::operator ()";
    return name;
}

// Levels reach spdlog as they are, without a translation, so both scales must agree.
static_assert(level::debug == spdlog::level::debug && level::off == spdlog::level::off);
}  // namespace

SpdlogStream::SpdlogStream(level::Level lineLevel, bool isEnabled) : m_lineLevel(lineLevel), m_enabled(isEnabled) {
    if (!m_enabled) return;
    m_buffer = std::make_unique<std::ostringstream>();
    m_buffer->imbue(std::locale::classic());  // no thousands separators of the host's language
}

// Writing only here keeps the parts of a line together when several threads log.
SpdlogStream::~SpdlogStream() {
    if (m_enabled && m_buffer) SpdlogBridge::getInstance().write(m_lineLevel, m_buffer->str());
}

// Keeps only the file's own name: "base/log.cpp" and 12 give "[log.cpp:12] ".
SpdlogStream&& SpdlogStream::at(const char* file, int line) && {
    const char* slash = std::strrchr(file, '/');
    *this << "[" << (slash ? slash + 1 : file) << ":" << line << "] ";
    return std::move(*this);
}

SpdlogStream&& SpdlogStream::cloud(const char* prettyFunction) && {
    // The check spares disabled lines the string work of functionName().
    if (m_enabled) *this << "[CLOUD]" << functionName(prettyFunction);
    return std::move(*this);
}

SpdlogStream&& SpdlogStream::bar(const char* prettyFunction, const char* category, const char* module) && {
    if (m_enabled) *this << "|" << functionName(prettyFunction) << "|" << category << "|" << module;
    return std::move(*this);
}

struct SpdlogBridge::Sinks {
    std::mutex mutex;  // guards the pointer `logger` only; the logger itself is thread-safe
    std::shared_ptr<spdlog::logger> logger = std::make_shared<spdlog::logger>("cloud");
    std::atomic<int> lowest{level::off};

    // The logger is fully set up before it is published under the lock, so no thread gets a
    // half-configured one.
    void use(std::shared_ptr<spdlog::sinks::sink> sink, level::Level level) {
        auto next = std::make_shared<spdlog::logger>("cloud", std::move(sink));
        next->set_pattern("%Y-%m-%d %H:%M:%S.%e %L %t %v");
        next->set_level(level);
        // Lines below err may stay in the file's buffer until flush() is called.
        next->flush_on(spdlog::level::err);
        // Without this, spdlog would write to the host's standard error when a write fails, for example on a full disk.
        next->set_error_handler([](const std::string&) {});
        std::lock_guard lock(mutex);
        logger = std::move(next);
        lowest = level;
    }
    // Returns a shared copy, which keeps the logger alive for its user even if use() replaces it
    // meanwhile.
    std::shared_ptr<spdlog::logger> current() {
        std::lock_guard lock(mutex);
        return logger;
    }
};

SpdlogBridge::SpdlogBridge() : m_sinks(std::make_unique<Sinks>()) {}

SpdlogBridge& SpdlogBridge::getInstance() {
    // Never destroyed, so that destructors of static objects can still log while the process ends.
    static auto* bridge = new SpdlogBridge;
    return *bridge;
}

bool SpdlogBridge::isWritten(level::Level lineLevel) const {
    // Read without the lock because each log line asks. A value that is just being replaced does
    // little harm: the logger checks the level again itself.
    return lineLevel >= m_sinks->lowest.load(std::memory_order_relaxed);
}

bool SpdlogBridge::logToFile(const QString& path, level::Level lowest) {
    using File = spdlog::sinks::rotating_file_sink_mt;
    const std::string name = path.toStdString();
    makeMissingFolder(QFileInfo(path).path());
    spdlog::file_event_handlers events;
    // spdlog calls this after each opening, so the new file that follows a rotation becomes
    // private, too.
    events.after_open = [](const std::string& file, std::FILE*) { makePrivate(QString::fromStdString(file)); };
    try {
        // The older file may be left from an earlier run, and after_open isn't called for it. For
        // "cloud.log" its name is "cloud.1.log".
        makePrivate(QString::fromStdString(File::calc_filename(name, olderFiles)));
        // The sink opens the file in its constructor. If that throws, use() isn't reached, and the
        // previous logger stays and receives the error below.
        m_sinks->use(std::make_shared<File>(name, longestFile, olderFiles, false, events), lowest);
        return true;
    } catch (const spdlog::spdlog_ex& failure) {
        CLOUD_LOG(level::error) << " can't open the log file " << path << ": " << failure.what();
        return false;
    }
}

void SpdlogBridge::logToConsole(level::Level lowest) {
    m_sinks->use(std::make_shared<spdlog::sinks::stderr_sink_mt>(), lowest);
}

void SpdlogBridge::flush() { m_sinks->current()->flush(); }

void SpdlogBridge::write(level::Level lineLevel, std::string text) {
    maskHeldSecrets(text);
    if (text.find_first_of("\r\n") == std::string::npos) {
        // Passed as a string view, the text isn't taken for a format string: "{}" in a value stays
        // as it is.
        m_sinks->current()->log(lineLevel, spdlog::string_view_t(text));
        return;
    }
    // A value from outside may contain line breaks. Written as they are, they could forge a line of the log.
    std::string oneLine;
    // A line feed becomes a backslash and an "n", and a carriage return is dropped, so a Windows
    // line break leaves one mark, not two.
    for (const char c : text) oneLine += c == '\n' ? "\\n" : c == '\r' ? "" : std::string(1, c);
    m_sinks->current()->log(lineLevel, spdlog::string_view_t(oneLine));
}
