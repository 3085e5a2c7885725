#pragma once
// Makes a key from a thumbnail's address, by which the host finds the picture in its cache. Storage services add
// parameters that change with each listing, so the key leaves them out. There is one class for each storage service.
//
// These classes also read the picture's suffix from the address, for the name of the cached file. A suffix that file
// names can't contain is returned as an empty text.
#include <string>

#include "base/api.h"

class CLOUD_API DynamicCacheUrl {
public:
    // Returns the cache key. This is the whole address if it doesn't have the expected parameters.
    virtual std::string getCacheUrl(const std::string& url) const = 0;
    // Returns the suffix of the picture's file, without the dot. Upper and lower case are as in the address.
    virtual std::string getSuffix(const std::string& url) const = 0;
    virtual ~DynamicCacheUrl() = default;

    enum Type { Zuzedi = 0, Ali = 1, Main = 2, Dsp = 3 };
    static DynamicCacheUrl* create(int type);  // the caller deletes it; null for an unknown type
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
