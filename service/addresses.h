#pragma once
// Signed addresses from which clients download file bytes, or to which they upload them. Until an address expires,
// everybody who knows it can use it. For Kind::Whole they also need the account's login. Thread-safe; functions return
// copies.
#include <QDateTime>
#include <QHash>
#include <QUrlQuery>
#include <mutex>
#include <optional>

#include "service/files/content.h"
#include "service/secrets.h"

namespace cloudservice {

struct Address {
    enum class Kind {
        Download,  // GET of a file
        Part,      // PUT or POST of one part of an upload
        Whole,     // POST of an upload's bytes from an offset to the end; needs the account's login
    };
    Kind kind;
    // Of a download. lock() returns null if no file has this content any more.
    std::weak_ptr<const Content> content = {};
    QString upload = {};
    int part = 0;             // of an upload; the first is 1
    bool takesLogin = false;  // of a download: the request may have an Authorization header
    bool isCdn = false;
    QDateTime end = {};
};

class Addresses {
public:
    static constexpr int Seconds = 86400;

    explicit Addresses(Secrets& secrets) : m_secrets(secrets) {}

    // Returns whether a request with this path transfers file bytes.
    static bool cover(const QString& path);

    // Makes an address. `base` is its scheme, host and port. `name` becomes the last part of its path and only helps
    // people who read the address.
    QString issue(const QString& base, const QString& name, Address address, int seconds = Seconds);
    std::optional<Address> find(const QUrlQuery& query) const;  // nothing if it is unknown or has expired
    void expireAll();

private:
    Secrets& m_secrets;
    mutable std::mutex m_mutex;  // guards m_issued
    QHash<QString, Address> m_issued;
};

}  // namespace cloudservice
