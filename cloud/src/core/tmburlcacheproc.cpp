#include "core/tmburlcacheproc.h"

#include <QCoreApplication>
#include <QCryptographicHash>
#include <QSet>
#include <QUrl>

static DynamicCacheUrl* strategyOf(int vendor) {
    constexpr DynamicCacheUrl::Type types[] = {DynamicCacheUrl::Main, DynamicCacheUrl::Ali, DynamicCacheUrl::Zuzedi,
                                               DynamicCacheUrl::Dsp};
    return vendor >= 0 && vendor < 4 ? DynamicCacheUrl::create(types[vendor]) : nullptr;
}

tmbUrlCacheProc::tmbUrlCacheProc(int vendor) : m_dynamicCacheUrl(strategyOf(vendor)) {}

void tmbUrlCacheProc::setProcessUrl(const QString& url) {
    m_url = QString::fromStdString(removePortFromUrl(url.toStdString()));
    processFileName();
}

void tmbUrlCacheProc::processFileName() {
    m_imgCacheFilePath.clear();
    if (!m_dynamicCacheUrl || m_url.isEmpty()) return;
    const QString digest = calculateMD5(QString::fromStdString(m_dynamicCacheUrl->getCacheUrl(m_url.toStdString())));
    processSuffix();
    const QString folder = QCoreApplication::applicationDirPath() + "/CEFCache/imgCache/";
    m_imgCacheFilePath = (folder + digest + "." + m_suffix).toStdWString();
}

void tmbUrlCacheProc::processSuffix() {
    m_suffix.clear();
    if (!m_dynamicCacheUrl) return;
    m_suffix = QString::fromStdString(m_dynamicCacheUrl->getSuffix(m_url.toStdString())).toLower();
    if (IsVideoMimeType(m_suffix.toStdString())) m_suffix = "jpg";  // for a video the host caches a picture
}

QString tmbUrlCacheProc::convertToFileURL(const QString& localPath) {
    return QUrl::fromLocalFile(localPath).toString();
}

QString tmbUrlCacheProc::calculateMD5(const QString& text) {
    return QString::fromLatin1(QCryptographicHash::hash(text.toUtf8(), QCryptographicHash::Md5).toHex());
}

bool tmbUrlCacheProc::IsVideoMimeType(const std::string& suffix) {
    static const QSet<QString> types{"avi", "mov", "mpeg", "wmv", "flv", "mpg",  "rmvb", "3gp", "m4v",
                                     "asf", "swf", "ogg",  "rm",  "ram", "divx", "vob",  "mkv", "mp4"};
    return types.contains(QString::fromStdString(suffix));
}

std::string tmbUrlCacheProc::removePortFromUrl(const std::string& url) {
    const auto scheme = url.find("://");
    if (scheme == std::string::npos) return url;
    const auto host = scheme + 3;
    const auto end = std::min(url.find_first_of("/?#", host), url.size());
    const auto colon = url.substr(0, end).rfind(':');
    // If an "@" or a "]" follows the colon, it belongs to a user name or to an address in brackets, not to a port.
    if (colon < host || url.find_first_of("@]", colon) < end) return url;
    return url.substr(0, colon) + url.substr(end);
}
