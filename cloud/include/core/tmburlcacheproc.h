#pragma once
// Computes the path under which the host caches the picture of a thumbnail's address. The folder is "CEFCache/imgCache"
// below the application's folder. The file's name is an MD5 digest of the address's cache key (core/dynamiccacheurl.h),
// with the picture's suffix. No file is read or written.
//
// An object can be copied, but only one thread at a time may use it.
#include <QString>
#include <memory>
#include <string>

#include "base/api.h"
#include "core/dynamiccacheurl.h"

class CLOUD_API tmbUrlCacheProc {
public:
    // vendor is the storage service: 0 main, 1 Ali, 2 Zuzedi, 3 Dsp. DynamicCacheUrl::Type numbers them differently.
    // With any other number all paths are empty.
    explicit tmbUrlCacheProc(int vendor);

    void setProcessUrl(const QString& url);
    std::wstring getImgCacheFilePath() const { return m_imgCacheFilePath; }

    void processFileName();
    void processSuffix();

    static QString convertToFileURL(const QString& localPath);
    static QString calculateMD5(const QString& text);  // lower-case hexadecimal
    static bool IsVideoMimeType(const std::string& suffix);
    static std::string removePortFromUrl(const std::string& url);

private:
    QString m_url;  // without its port
    std::wstring m_imgCacheFilePath;
    QString m_suffix;
    std::shared_ptr<const DynamicCacheUrl> m_dynamicCacheUrl;  // stateless, so copies share it
};
