#pragma once
// Which part of a thumbnail's address names the image. Storage back-ends add parameters that change from one
// listing to the next; the cache key leaves them out. One stateless strategy a back-end.
//
// Addresses are outside input: a suffix is only ever something that a file name may end with, else it is
// empty.
#include <string>

#include "base/api.h"

class CLOUD_API DynamicCacheUrl {
public:
    // The address itself when no rule fits.
    virtual std::string getCacheUrl(const std::string& url) const = 0;
    // Without a dot, in the address's case.
    virtual std::string getSuffix(const std::string& url) const = 0;
    virtual ~DynamicCacheUrl() = default;

    enum Type { Zuzedi = 0, Ali = 1, Main = 2, Dsp = 3 };
    static DynamicCacheUrl* create(int type);  // the caller's to delete; null for any other number
};

class CLOUD_API AliDynamicCacheUrl : public DynamicCacheUrl {
public:
    std::string getCacheUrl(const std::string& url) const override;
    std::string getSuffix(const std::string& url) const override;
};

class CLOUD_API DspDynamicCacheUrl : public DynamicCacheUrl {
public:
    std::string getCacheUrl(const std::string& url) const override;
    std::string getSuffix(const std::string& url) const override;
};

class CLOUD_API ZuzediDynamicCacheUrl : public DynamicCacheUrl {
public:
    std::string getCacheUrl(const std::string& url) const override;
    std::string getSuffix(const std::string& url) const override;
};

class CLOUD_API MainDynamicCacheUrl : public DynamicCacheUrl {
public:
    std::string getCacheUrl(const std::string& url) const override;
    std::string getSuffix(const std::string& url) const override;
};
