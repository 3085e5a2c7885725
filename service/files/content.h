#pragma once
// The bytes of one stored file: never changed once made, so any number of threads read them without a lock.
// They lie in a file of the store, or are worked out from a seed, so that a file of gigabytes costs nothing.
#include <QByteArray>
#include <QString>
#include <memory>
#include <mutex>

namespace cloudservice {

class Content;
using ContentPtr = std::shared_ptr<const Content>;

enum class Digest { Md5, Sha1, Sha256 };

class Content {
public:
    // Takes over the file: it is removed with the last reference.
    static ContentPtr ofFile(const QString& path);
    static ContentPtr generated(qint64 size, quint64 seed);
    // The same bytes with one of them changed, as a broken proxy would deliver them.
    static ContentPtr damaged(const ContentPtr& original, qint64 offset);
    virtual ~Content() = default;

    qint64 size() const { return length; }
    // Upper-case hex; worked out once.
    QByteArray digest(Digest kind) const;
    void know(Digest kind, const QByteArray& digest) const;  // it was worked out elsewhere
    QByteArray read(qint64 offset, qint64 size) const;

    // Reads are made through a reader: one thread, its own file descriptor.
    class Reader {
    public:
        virtual ~Reader() = default;
        virtual bool read(qint64 offset, char* to, qint64 size) = 0;
        virtual int file() const { return -1; }  // for sendfile, where there is one
    };
    virtual std::unique_ptr<Reader> reader() const = 0;

protected:
    explicit Content(qint64 size) : length(size) {}

private:
    const qint64 length;
    mutable std::mutex hashing;  // guards digests; held while one is worked out, so that it is done once
    mutable QByteArray digests[3];
};

}  // namespace cloudservice
