/*
 * Supplies the bytes of stored files from three sources: a file on disk, a formula with a seed, or
 * another content with one byte changed. Each source has its own Reader, and read() and digest()
 * use nothing but that interface, so clipping ranges and remembering digests is done once for all
 * sources. A digest is worked out when it is first asked for, unless know() has supplied it
 * before.
 */
#include "service/files/content.h"

#include <fcntl.h>
#include <openssl/evp.h>
#include <sys/stat.h>
#include <unistd.h>

#include <QFile>
#include <algorithm>
#include <cstring>
#include <vector>

namespace cloudservice {
namespace {

// Owns the file at its path and deletes it in the destructor, so two objects must not share a
// path. A reader that is already open has its own descriptor and can go on reading after the file
// is removed.
class FileContent : public Content {
public:
    FileContent(const QString& path, qint64 size) : Content(size), m_path(path) {}
    ~FileContent() override { QFile::remove(m_path); }

    std::unique_ptr<Reader> reader() const override {
        struct FileReader : Reader {
            // If opening fails, fd is -1. The constructor doesn't report this; the first read of
            // at least one byte does, because pread() then fails.
            explicit FileReader(const QString& path)
                : fd(::open(QFile::encodeName(path).constData(), O_RDONLY | O_CLOEXEC)) {}
            ~FileReader() override {
                if (fd >= 0) ::close(fd);
            }
            bool read(qint64 offset, char* to, qint64 size) override {
                // pread() may return fewer bytes than wanted, so the loop goes on until all have
                // arrived. A result of 0 is the end of the file, which means that the range isn't
                // there in full, and counts as a failure.
                while (size > 0) {
                    const ssize_t got = ::pread(fd, to, size_t(size), offset);
                    if (got <= 0) return false;
                    to += got;
                    offset += got;
                    size -= got;
                }
                return true;
            }
            int file() const override { return fd; }
            const int fd;
        };
        return std::make_unique<FileReader>(m_path);
    }

private:
    const QString m_path;
};

// Generates eight bytes from their place in the file and the seed. So a test notices when a block of a file is in the
// wrong place.
quint64 wordAt(quint64 index, quint64 seed) {
    // The products overflow, which is well defined for unsigned numbers and simply drops the upper
    // bits. A multiplication carries differences only towards the higher bits; the shifts bring
    // them back down, so that the low bytes vary as well.
    quint64 word = (index + seed) * 0x9E3779B97F4A7C15ull;
    word = (word ^ (word >> 32)) * 0xD6E8FEB86659FD93ull;
    return word ^ (word >> 32);
}

class GeneratedContent : public Content {
public:
    // wordAt() adds the seed to the index. With seeds 1 and 2 taken as they are, one file would be
    // the other shifted by 8 bytes. The multiplication puts neighbouring seeds far apart.
    GeneratedContent(qint64 size, quint64 seed) : Content(size), m_seed(seed * 0xA24BAED4963EE407ull) {}

    std::unique_ptr<Reader> reader() const override {
        struct SeedReader : Reader {
            explicit SeedReader(quint64 seed) : seed(seed) {}
            bool read(qint64 offset, char* to, qint64 size) override {
                quint64 index = quint64(offset) / 8;
                // Starts inside a word if the offset isn't a multiple of 8. Reading 20 bytes at
                // offset 13 takes the last 3 bytes of word 1, then words 2 and 3 whole, then 1
                // byte of word 4. So the bytes are the same however a file is divided into reads.
                if (const qint64 within = offset % 8) {
                    const quint64 word = wordAt(index++, seed);
                    // A short read may end within this same word: 2 bytes at offset 13 take 2 of
                    // the 3 that remain.
                    const qint64 part = std::min<qint64>(8 - within, size);
                    memcpy(to, reinterpret_cast<const char*>(&word) + within, size_t(part));
                    to += part;
                    size -= part;
                }
                for (; size >= 8; size -= 8, to += 8) {
                    const quint64 word = wordAt(index++, seed);
                    memcpy(to, &word, 8);
                }
                // Between 0 and 7 bytes are left here. With 0 the word is generated but nothing is
                // copied.
                const quint64 word = wordAt(index, seed);
                memcpy(to, &word, size_t(size));
                return true;
            }
            const quint64 seed;
        };
        return std::make_unique<SeedReader>(m_seed);
    }

private:
    const quint64 m_seed;
};

// Has its own store of digests, so digest() hashes the changed bytes and doesn't return the
// original's value.
class DamagedContent : public Content {
public:
    DamagedContent(const ContentPtr& original, qint64 place)
        : Content(original->size()), m_original(original), m_place(place) {}

    std::unique_ptr<Reader> reader() const override {
        struct DamagedReader : Reader {
            DamagedReader(std::unique_ptr<Reader> original, qint64 place)
                : original(std::move(original)), place(place) {}
            bool read(qint64 offset, char* to, qint64 size) override {
                if (!original->read(offset, to, size)) return false;
                // The place counts from the start of the file, the buffer from the offset: place
                // 10 in a read of 4 bytes at 8 is to[2]. XOR with a value other than 0 changes the
                // byte for certain, and in the same way in every read.
                if (place >= offset && place < offset + size) to[place - offset] ^= 0x55;
                return true;
            }
            const std::unique_ptr<Reader> original;
            const qint64 place;
        };
        return std::make_unique<DamagedReader>(m_original->reader(), m_place);
    }

private:
    // Keeps the original alive, and with it the file on disk that it may own.
    const ContentPtr m_original;
    const qint64 m_place;
};

const EVP_MD* algorithm(Digest kind) {
    return kind == Digest::Md5 ? EVP_md5() : kind == Digest::Sha1 ? EVP_sha1() : EVP_sha256();
}

}  // namespace

ContentPtr Content::ofFile(const QString& path) {
    struct stat status;
    // The size is taken once, here, so the file must be complete before this call and must not
    // change afterwards. Returns null if there is no such file.
    if (::stat(QFile::encodeName(path).constData(), &status) != 0) return nullptr;
    return std::make_shared<FileContent>(path, status.st_size);
}

ContentPtr Content::generated(qint64 size, quint64 seed) { return std::make_shared<GeneratedContent>(size, seed); }

ContentPtr Content::damaged(const ContentPtr& original, qint64 offset) {
    return std::make_shared<DamagedContent>(original, offset);
}

QByteArray Content::read(qint64 offset, qint64 size) const {
    // Cuts the range at the end of the content: of 100 bytes, a read of 20 at 90 gives 10. An
    // offset behind the end gives a negative rest, which becomes 0 and yields an empty array.
    size = std::max<qint64>(0, std::min(size, m_length - offset));
    QByteArray bytes(int(size), Qt::Uninitialized);
    return reader()->read(offset, bytes.data(), size) ? bytes : QByteArray();
}

// digest() returns this value as it is, so it has to be upper-case hex like the ones worked out
// there.
void Content::know(Digest kind, const QByteArray& digest) const {
    std::lock_guard lock(m_hashing);
    m_digests[int(kind)] = digest;
}

QByteArray Content::digest(Digest kind) const {
    std::lock_guard lock(m_hashing);
    QByteArray& known = m_digests[int(kind)];
    // An empty entry means that the digest isn't known yet.
    if (!known.isEmpty()) return known;

    const std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> context(EVP_MD_CTX_new(), EVP_MD_CTX_free);
    EVP_DigestInit_ex(context.get(), algorithm(kind), nullptr);
    const auto source = reader();
    // Holds at most 1 MiB, so memory use doesn't grow with the file. For an empty content the loop
    // below doesn't run, and the result is the digest of zero bytes.
    std::vector<char> block(size_t(std::min<qint64>(m_length, 1 << 20)));
    for (qint64 at = 0; at < m_length;) {
        const qint64 size = std::min<qint64>(m_length - at, qint64(block.size()));
        // Leaves the entry empty after a failed read, so the next call tries again.
        if (!source->read(at, block.data(), size)) return {};
        EVP_DigestUpdate(context.get(), block.data(), size_t(size));
        at += size;
    }
    unsigned char result[EVP_MAX_MD_SIZE];
    unsigned int size = 0;
    EVP_DigestFinal_ex(context.get(), result, &size);
    known = QByteArray(reinterpret_cast<char*>(result), int(size)).toHex().toUpper();
    return known;
}

}  // namespace cloudservice
