#pragma once
// Finds the part of a thumbnail's address that identifies the picture, as the key for the host's cache. Storage
// services add parameters that change with each listing, so the key leaves them out. There is one class for each
// storage service.
//
// The host uses the suffix in a file's name. Since an address comes from outside, a suffix that isn't allowed in file
// names is replaced by an empty text.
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
