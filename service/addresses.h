#pragma once
// The signed addresses under which file bytes travel: whoever has one may use it until it expires.
// Thread-safe; answers are copies.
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
        Whole,     // POST of an upload's bytes from an offset on, with the account's login
    };
    Kind kind;
    std::weak_ptr<const Content> content = {};  // gone when the file is
    QString upload = {};
    int part = 0;             // from 1
    bool takesLogin = false;  // of downloads: an Authorization header is no mistake
    bool isCdn = false;
    QDateTime end = {};
};

class Addresses {
public:
    static constexpr int Seconds = 86400;

    explicit Addresses(Secrets& secrets) : secrets(secrets) {}

    // Whether a path is one of these addresses'.
    static bool cover(const QString& path);

    // base: scheme, host and port; name: the last part of the path, for the reader.
    QString issue(const QString& base, const QString& name, Address address, int seconds = Seconds);
    std::optional<Address> find(const QUrlQuery& query) const;  // nothing when it's wrong or expired
    void expireAll();

private:
    Secrets& secrets;
    mutable std::mutex mutex;  // guards issued
    QHash<QString, Address> issued;
};

}  // namespace cloudservice
