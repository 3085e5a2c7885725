#pragma once
// Where the host keeps the picture behind a thumbnail's address: "/CEFCache/imgCache/" under the
// application's folder, named by the digest of the address's cache key. Only computes names; touches no file.
//
// A value: copies are independent. One object belongs to one thread at a time.
#include <QString>
#include <memory>
#include <string>

#include "base/api.h"
#include "core/dynamiccacheurl.h"

class CLOUD_API tmbUrlCacheProc {
public:
    // The storage back-end: 0 main, 1 Ali, 2 Zuzedi, 3 Dsp. With any other, every path is empty.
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
