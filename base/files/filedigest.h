#pragma once
// digestFile() reads a file once and computes one or two digests of it. It returns when they are complete. For large
// files, one thread reads ahead while the caller's thread hashes, and another thread computes the MD5.
//
// There is no digest if the file can't be read completely or changes meanwhile. Otherwise the digest might not fit the
// bytes that are uploaded later.
//
// If the file was changed a moment ago, digestFile() first waits, at most two seconds. Otherwise a further change could
// leave the same change time and go unnoticed.
#include <functional>
#include <vector>

#include "base/api.h"
#include "base/files/chainedhash.h"
#include "platform/filetruth.h"

struct CLOUD_API FileDigestRequest {
    static constexpr qint64 WholeFile = -1;

    QString path;
    QCryptographicHash::Algorithm algorithm = QCryptographicHash::Sha256;  // or Sha1, Md5
    // How many bytes to hash, from the start of the file. If the file is shorter, there is no digest.
    qint64 size = WholeFile;
    // If this isn't 0, FileDigest::partStarts gets the hash's inner state at the start of each part. Must be a multiple
    // of ChainedHash::BlockSize.
    qint64 partSize = 0;
    bool withMd5 = false;
    // True: only the caller writes to the file, and doesn't do so now. Then digestFile() doesn't wait if the file was
    // changed a moment ago.
    bool isOwnFile = false;
    // True: the file isn't uploaded. Then it may be read through links of other users. For uploads such links are
    // refused, because they could lead to a private file.
    bool staysHere = false;
    // Both are called on the caller's thread: stop() before each block of 1 MiB, and progress() after it. While the
    // disk is slow, stop() is also called every 200 ms. If stop() returns true, there is no digest.
    std::function<bool()> stop{};
    std::function<void(qint64 done)> progress{};
};

struct CLOUD_API FileDigest {
    enum Outcome { Made, Stopped, Failed };
    Outcome outcome = Failed;
    // These four are empty unless the outcome is Made. The digests are upper-case hexadecimal.
    QString text;
    QString md5;
    std::vector<ChainedHash::Words> partStarts;
    FileStamp source;  // the file's stamp, which was the same before and after the reading

    // How long each step took, in nanoseconds, for the log. For large files, `read` and `md5` ran in parallel with the
    // others.
    struct Times {
        qint64 open = 0, prepare = 0, read = 0, wait = 0, hash = 0, md5 = 0, report = 0;
    } times;
};

CLOUD_API FileDigest digestFile(const FileDigestRequest& request);
